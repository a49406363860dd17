/** Heights between which a field follows its text, CSS pixels. */
const MIN_HEIGHT = 24;
const MAX_HEIGHT = 80;

/** A `.comment-field` as high as its text, up to a few lines. */
export function fitCommentField(field: HTMLTextAreaElement): void {
  field.style.height = `${MIN_HEIGHT}px`;
  const content = field.scrollHeight - (field.clientHeight - MIN_HEIGHT);
  field.style.height = `${Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, content))}px`;
}

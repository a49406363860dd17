// Not built yet: the author's space in the page's address.

/** Whether the address was changed; absent ids clear it. */
export function writeAuthorSpaceBookmark(_place: { userId?: string; spaceId?: string }): boolean {
  return false;
}

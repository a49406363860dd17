/** The visible labels. The standard words them in Chinese, whatever the display language. */
export const AI_GENERATED_TEXT = "AI生成/合成";
export const AI_POSSIBLE_TEXT = "可能含AI生成内容";
export const SHORT_TEXTS = { generated: "AI生成", possible: "可能含AI" };

/** In pixels, whatever the picture's size. */
export const AI_DISCLOSURE_FONT_SIZE = 10;

export const EXPRESSION_CHANNELS = [
  "smile",
  "brow",
  "squint",
  "jaw",
  "wide",
  "frown",
  "innerBrow",
  "browDown",
] as const;

export type ExpressionChannel = (typeof EXPRESSION_CHANNELS)[number];

export interface Expression {
  id: string;
  label: string;
  group: "everyday" | "emotion" | "eyes";
  description: string;
  /** Seconds. */
  duration: number;
  /** Channels that it leaves out stay at 0. */
  shape: Partial<Record<ExpressionChannel, number>>;
  /** The eyes that it closes, twice in its course. */
  eye?: "both" | "left" | "right";
}

const expression = (
  id: string,
  label: string,
  group: Expression["group"],
  description: string,
  shape: Expression["shape"],
  eye?: Expression["eye"],
): Expression => ({ id, label, group, description, duration: 4, shape, ...(eye && { eye }) });

export const expressionCatalog: readonly Expression[] = [
  expression("smile", "微笑", "everyday", "嘴角轻扬", { smile: 0.38, brow: 0.06, squint: 0.06 }),
  expression("happy", "开心", "everyday", "眉眼带笑", {
    smile: 0.55,
    brow: 0.12,
    squint: 0.19,
    jaw: 0.055,
  }),
  expression("greeting", "问候", "everyday", "扬眉招呼", {
    smile: 0.62,
    brow: 0.34,
    squint: 0.16,
    jaw: 0.12,
  }),
  expression("curious", "好奇", "everyday", "抬眉张望", { smile: 0.02, brow: 0.32, jaw: 0.035 }),
  expression("relaxed", "放松", "everyday", "神情舒展", { smile: 0.18, brow: 0.02, squint: 0.04 }),
  expression("neutral", "平静", "everyday", "自然神态", {}),
  expression("surprised", "惊讶", "emotion", "睁眼张口", { brow: 0.5, wide: 0.2, jaw: 0.3 }),
  expression("sad", "难过", "emotion", "嘴角低垂", { innerBrow: 0.38, frown: 0.4, squint: 0.04 }),
  expression("frown", "皱眉", "emotion", "眉头微蹙", { browDown: 0.4, frown: 0.18, squint: 0.1 }),
  expression("blink", "眨眼", "eyes", "双眼轻眨", {}, "both"),
  expression("wink-left", "眨左眼", "eyes", "左眼轻眨", { smile: 0.18 }, "left"),
  expression("wink-right", "眨右眼", "eyes", "右眼轻眨", { smile: 0.18 }, "right"),
];

export const findExpression = (id: string): Expression | undefined =>
  expressionCatalog.find((entry) => entry.id === id);

/** The moods to choose from; "auto" lets the face follow the body. */
export const expressionPresets: readonly Pick<Expression, "id" | "label">[] = [
  { id: "auto", label: "自动" },
  ...expressionCatalog,
];

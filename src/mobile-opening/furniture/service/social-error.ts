const MESSAGES = {
  closed: "面板已关闭",
  context_missing: "请重新打开房间",
  identity_pending: "正在确认身份",
  login_required: "请先登录",
  identity_changed: "身份已变化",
  cancelled: "已取消",
  invalid_input: "请检查内容",
  content_rejected: "内容未通过",
  forbidden: "暂未完成",
  unavailable: "暂不可用",
  conflict: "内容已更新，请刷新",
  verification_required: "请完成微信验证后重试",
  service_unavailable: "暂未完成",
  invalid_response: "读取失败",
  unsupported_response: "暂不支持此版本",
  transport_error: "连接失败",
  invalid_receipt: "结果待确认",
  already_submitted: "请先确认上次结果",
} as const;

export type FurnitureSocialCode = keyof typeof MESSAGES;

const REFUSALS = new Map<number, FurnitureSocialCode>([
  [400, "content_rejected"],
  [401, "login_required"],
  [403, "forbidden"],
  [404, "unavailable"],
  [409, "conflict"],
  [422, "invalid_input"],
  [428, "verification_required"],
]);

export class FurnitureSocialError extends Error {
  override readonly name = "FurnitureSocialError";
  readonly code: FurnitureSocialCode;
  /** Of an HTTP refusal. */
  readonly status: number | undefined;
  /** A command may have been carried out. Look it up; never send it again. */
  readonly outcomeUnknown: boolean;
  /** What was read so far must be read anew. */
  readonly resetRequired: boolean;

  constructor(
    code: FurnitureSocialCode,
    facts: { status?: number; outcomeUnknown?: boolean; resetRequired?: boolean } = {},
  ) {
    const { status, outcomeUnknown = false, resetRequired = false } = facts;
    super(code === "transport_error" && outcomeUnknown ? MESSAGES.invalid_receipt : MESSAGES[code]);
    this.code = code;
    this.status = status;
    this.outcomeUnknown = outcomeUnknown;
    this.resetRequired = resetRequired;
  }
}

export const httpRefusal = (status: number, mutation: boolean) =>
  new FurnitureSocialError(REFUSALS.get(status) ?? "service_unavailable", {
    status,
    outcomeUnknown: mutation && status >= 500,
    resetRequired: !mutation && status === 409,
  });

export const isOutcomeUnknown = (error: unknown) =>
  error instanceof FurnitureSocialError && error.outcomeUnknown;

export function demandInput(condition: unknown): asserts condition {
  if (!condition) throw new FurnitureSocialError("invalid_input");
}

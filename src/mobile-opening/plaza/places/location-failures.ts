const REASONS = {
  "permission-denied": "未获得定位权限，请检查浏览器和系统权限，或选择城市",
  "services-disabled": "系统定位服务已关闭，请在系统设置中开启后重试。",
  "position-unavailable": "暂时无法获取位置，请重试或选择城市",
  timeout: "定位超时，请重试或选择城市",
  unsupported: "当前浏览器不支持定位，请选择城市",
  "insecure-context": "请在安全页面开启定位，或选择城市",
};
const NO_REASON = "请开启定位，或选择城市后再试";

export type LocationReason = keyof typeof REASONS;

const isReason = (reason: unknown): reason is LocationReason =>
  typeof reason === "string" && Object.hasOwn(REASONS, reason);

/** What the shell and the bridge note on their errors. */
export const failureMarks = (error: unknown): { code?: unknown; locationReason?: unknown } =>
  Object(error);

/** A failure that the visitor can remedy. */
export function locationRequiredError(reason?: unknown): Error {
  const error = new Error(isReason(reason) ? REASONS[reason] : NO_REASON);
  const marks = { code: "location-required", ...(isReason(reason) && { locationReason: reason }) };
  return Object.assign(error, marks);
}

/** The source text that explains the failure; null leaves the wording to the caller. */
export function locationDiscoveryFailureText(error: unknown): string | null {
  const { code, locationReason } = failureMarks(error);
  if (code === "unauthenticated") return "请先登录后查看附近的人";
  if (code !== "location-required") return null;
  return isReason(locationReason) ? REASONS[locationReason] : NO_REASON;
}

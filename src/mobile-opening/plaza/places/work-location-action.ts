import { setUiText } from "../../../localization/ui-text.ts";

const LABELS: Record<string, string> = {
  locating: "正在获取当前位置…",
  timeout: "获取位置超时，请重试。",
  unavailable: "未能获取当前位置。请检查设备的定位服务后重试。",
  enabled: "定位已开启",
};

/** The locate button's label for a status; any other status invites to switch the location on. */
export function updateWorkLocationAction(button: HTMLButtonElement, status: string | undefined) {
  const label = (status && Object.hasOwn(LABELS, status) && LABELS[status]) || "开启定位并查找附近";
  if (button.dataset.uiText !== label) setUiText(button, label);
  button.disabled = status === "locating";
  button.setAttribute("aria-busy", String(button.disabled));
}

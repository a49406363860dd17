/**
 * Hands the sign-in code in the page's address to the page that opened this one. The address is
 * cleaned first in every case, so that the code stays neither in the bar nor in the history.
 */
export function returnSignInCode(window: Window): void {
  const { location, history, document } = window;
  const query = new URLSearchParams(location.search);
  history.replaceState(null, "", location.origin + location.pathname);

  const [code, ...moreCodes] = query.getAll("code");
  const [state, ...moreStates] = query.getAll("state");
  const wellFormed =
    /^[\w-]{1,512}$/.test(code ?? "") &&
    /^[0-9a-f]{32}$/.test(state ?? "") &&
    moreCodes.length + moreStates.length === 0;
  const opener = window.opener as Window | null;
  if (opener && wellFormed) {
    opener.postMessage({ type: "marquil:wechat-code", code, state }, location.origin);
    return;
  }
  const status = document.getElementById("status");
  if (status) status.textContent = "登录会话已失效，请返回原页面重新登录。";
}

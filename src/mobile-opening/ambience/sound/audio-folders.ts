import { publicAssetDocumentUrl } from "../../../every-page/mobile-deployment-paths.ts";

const PAGE_FOLDER = /\/(mobile-opening|marquil-roam|miniapp|mobile)\//;
const NO_PAGE = "http://localhost/mobile-opening/index.html";

/** A folder of the deployment that the page belongs to, whichever of its entries the page is. */
function deploymentFolder(folder: string, href = globalThis.location?.href ?? NO_PAGE): string {
  const url = new URL(publicAssetDocumentUrl(href));
  const end = PAGE_FOLDER.exec(url.pathname)?.index ?? url.pathname.lastIndexOf("/");
  url.pathname = `${url.pathname.slice(0, end)}/${folder}/`;
  url.search = url.hash = "";
  return url.href;
}

export const roomAudioBase = (href?: string) => deploymentFolder("mobile-opening/audio", href);
export const footstepAssetBase = (href?: string) => `${roomAudioBase(href)}footsteps/`;
export const approvedAudioBase = () => deploymentFolder("mobile-assets/audio/approved-v1");

/** The record that says a file is AI-made (GB 45438-2025), and the two forms it is stored in. */
import { utf8 } from "./file-bytes.ts";

declare const __AI_LABEL_PROVIDER__: string | undefined;

/** The service provider's registered name; a build sets the real one. */
export const AI_LABEL_PROVIDER =
  typeof __AI_LABEL_PROVIDER__ === "string" ? __AI_LABEL_PROVIDER__ : "曜汀示例科技有限公司";

const XMP_NS = "http://www.tc260.org.cn/ns/AIGC/1.0";
const RDF_NS = "http://www.w3.org/1999/02/22-rdf-syntax-ns#";

export type Certainty = "generated" | "possible";

/** The app both produces and spreads the content, so names and ids stand twice. */
export interface AigcMetadata {
  /** "1" generated, "2" may contain generated parts. */
  readonly Label: "1" | "2";
  readonly ContentProducer: string;
  readonly ProduceID: string;
  readonly ReservedCode1: string;
  readonly ContentPropagator: string;
  readonly PropagateID: string;
  readonly ReservedCode2: string;
}

const isContentId = (id: unknown) => typeof id === "string" && /^[A-Za-z0-9._:-]{1,160}$/.test(id);

export function createAigcMetadata(
  certainty: Certainty = "generated",
  contentId?: string,
): AigcMetadata {
  if (certainty !== "generated" && certainty !== "possible") throw new Error("无效的AI内容来源");
  const id = contentId || `tolvane-${crypto.randomUUID()}`;
  if (!isContentId(id)) throw new Error("无效的AI内容编号");
  return Object.freeze({
    Label: certainty === "generated" ? "1" : "2",
    ContentProducer: AI_LABEL_PROVIDER,
    ProduceID: id,
    ReservedCode1: "",
    ContentPropagator: AI_LABEL_PROVIDER,
    PropagateID: id,
    ReservedCode2: "",
  });
}

/** The record as JSON in printable ASCII, which is what videos store. Checks it, wherever it was made. */
export function payload(meta: AigcMetadata): string {
  const complete =
    (meta?.Label === "1" || meta?.Label === "2") &&
    meta.ContentProducer === AI_LABEL_PROVIDER &&
    meta.ContentPropagator === AI_LABEL_PROVIDER &&
    isContentId(meta.ProduceID) &&
    meta.PropagateID === meta.ProduceID;
  if (!complete) throw new Error("AI标识信息不完整");
  return JSON.stringify(meta).replace(
    /[^ -~]/g,
    (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
}

/** The record as an XMP packet, which is what pictures store. */
export function xmp(meta: AigcMetadata): Uint8Array {
  const text = payload(meta)
    .replaceAll("&", "&amp;")
    .replaceAll("<", "&lt;")
    .replaceAll(">", "&gt;");
  return utf8(
    '<?xpacket begin="\ufeff" id="W5M0MpCehiHzreSzNTczkc9d"?>' +
      `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="${RDF_NS}">` +
      `<rdf:Description rdf:about="" xmlns:TC260="${XMP_NS}"><TC260:AIGC>${text}</TC260:AIGC>` +
      '</rdf:Description></rdf:RDF></x:xmpmeta><?xpacket end="w"?>',
  );
}

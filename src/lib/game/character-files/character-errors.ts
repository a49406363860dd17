import { markStaticDisplayError } from "../../../localization/display-errors.ts";
import { abortError } from "../../abort.ts";
import { localGameError, markLocalError } from "../local-display-message.ts";

/** Why a character's files are refused: the message's id and its text. */
const REFUSALS = {
  notGlb: [
    "the_character_resource_requires_a_complete_glb_model_fb1459d6",
    "角色资源需要完整的 GLB 模型",
  ],
  incomplete: ["the_character_model_file_is_incomplete_3e62bb1e", "角色模型文件不完整"],
  externalFiles: [
    "the_character_glb_references_external_files_please_use_a_complete_mo_f08b1e20",
    "角色 GLB 引用了外部文件，请使用包含贴图的完整模型",
  ],
  imageFormat: ["the_character_texture_format_cannot_be_read_3d8e7a76", "角色贴图格式无法读取"],
  imageMissing: ["the_character_is_missing_embedded_textures_887f3610", "角色缺少内嵌贴图"],
  compressedImageSize: [
    "compressed_character_textures_exceed_the_mobile_size_limit_please_pr_ab36fb99",
    "压缩角色贴图超过手机尺寸，请提供 1024 以内的贴图",
  ],
  noCanvas: ["cannot_process_character_textures_8980cd83", "无法处理角色贴图"],
  imageEncode: ["character_texture_processing_failed_77e1a62b", "角色贴图处理失败"],
  imageDecode: [
    "could_not_decode_the_character_textures_try_again_or_use_different_a_20260802",
    "角色贴图解码失败，请重试或更换素材",
  ],
  notSkinned: [
    "this_resource_has_no_usable_skinned_character_model_please_check_the_1bac05c3",
    "该资源没有可用的蒙皮人物模型，请检查角色模型地址",
  ],
  fileBudget: [
    "this_character_exceeds_the_mobile_file_size_budget_please_use_a_comp_ba251b3a",
    "该角色超过手机版文件预算，请使用已压缩的商品模型",
  ],
  memoryBudget: [
    "this_character_exceeds_the_mobile_character_memory_budget_please_cho_ae96cd43",
    "该角色超出手机人物内存预算，请选择较轻的角色",
  ],
  address: ["invalid_character_model_address_cb2d3bce", "角色模型地址无效"],
  status: ["character_model_download_failed_df0e9935", "角色模型下载失败（{p0}）"],
  fileSize: [
    "the_character_model_exceeds_64mb_please_use_the_mobile_version_of_th_fc697b93",
    "角色模型超过 64MB，请使用手机版素材",
  ],
  timeout: [
    "character_model_download_timed_out_please_try_again_cc903df2",
    "角色模型下载超时，请重试",
  ],
  noModel: [
    "no_model_is_currently_available_for_this_character_5b2de35b",
    "该角色暂时没有可用模型",
  ],
} as const;

export function refusal(kind: keyof typeof REFUSALS, values?: { p0: number }): Error {
  const [id, message] = REFUSALS[kind];
  return localGameError(`plaza_roam.${id}`, message, values);
}

/** What the glTF loader says of a file whose format it doesn't take. */
const FORMAT_ERROR =
  /^THREE\.GLTFLoader: .*(Unsupported (asset|glTF-Binary header|normalized accessor|itemSize)|Legacy binary|JSON content not found|DDS|WebP|AVIF|setKTX2Loader|setMeshoptDecoder|No DRACOLoader)/;

/** A format error keeps its message and gains one that a visitor can be shown. */
export function markFormatError(error: unknown): unknown {
  if (!(error instanceof Error) || !FORMAT_ERROR.test(error.message)) return error;
  return markLocalError(markStaticDisplayError(error, "角色加载失败，请重试"), {
    id: "plaza_roam.could_not_load_the_character_please_try_again_e394cbde",
  });
}

export const loadCancelled = () => abortError("人物加载已取消");
export const downloadCancelled = () => abortError("人物下载已取消");
export const sceneLeft = () => abortError("场景已退出");

export function abortIf(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw loadCancelled();
}

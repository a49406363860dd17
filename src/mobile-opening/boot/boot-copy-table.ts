import type { DisplayLocale } from "../../localization/locales.ts";

export type BootMessage =
  | "opening.boot.loading"
  | "opening.boot.failed"
  | "opening.companion.reload"
  | "opening.companion.retry"
  | "plaza_roam.loading_space_781b2744"
  | "plaza_roam.could_not_load_please_try_again_dc91444c";

export type BootCopyTable = Partial<Record<DisplayLocale, Partial<Record<BootMessage, string>>>>;

/** The few texts that must be there before, or in place of, the message catalogues. */
export const bootCopyTable: BootCopyTable = {
  "zh-CN": {
    "opening.boot.loading": "正在打开你的空间…",
    "opening.boot.failed": "页面资源加载失败，请重试。",
    "opening.companion.reload": "重新加载",
    "opening.companion.retry": "重试",
    "plaza_roam.loading_space_781b2744": "正在读取空间",
    "plaza_roam.could_not_load_please_try_again_dc91444c": "加载失败，请重试。",
  },
  "en-US": {
    "opening.boot.loading": "Opening your space…",
    "opening.boot.failed": "The page could not load completely. Please try again.",
    "opening.companion.reload": "Reload",
    "opening.companion.retry": "Try again",
    "plaza_roam.loading_space_781b2744": "Loading space",
    "plaza_roam.could_not_load_please_try_again_dc91444c": "Could not load. Please try again.",
  },
  "es-ES": {
    "opening.boot.loading": "Abriendo tu espacio…",
    "opening.boot.failed": "La página no se ha podido cargar por completo. Inténtalo de nuevo.",
    "opening.companion.reload": "Volver a cargar",
    "opening.companion.retry": "Reintentar",
    "plaza_roam.loading_space_781b2744": "Cargando espacio",
    "plaza_roam.could_not_load_please_try_again_dc91444c":
      "No se ha podido cargar. Inténtalo de nuevo.",
  },
  "id-ID": {
    "opening.boot.loading": "Membuka ruangmu…",
    "opening.boot.failed": "Halaman gagal dimuat sepenuhnya. Silakan coba lagi.",
    "opening.companion.reload": "Muat ulang",
    "opening.companion.retry": "Coba lagi",
    "plaza_roam.loading_space_781b2744": "Memuat ruang",
    "plaza_roam.could_not_load_please_try_again_dc91444c": "Gagal dimuat. Silakan coba lagi.",
  },
  "pt-BR": {
    "opening.boot.loading": "Abrindo seu espaço…",
    "opening.boot.failed": "A página não carregou por completo. Tente novamente.",
    "opening.companion.reload": "Recarregar",
    "opening.companion.retry": "Tentar novamente",
    "plaza_roam.loading_space_781b2744": "Carregando espaço",
    "plaza_roam.could_not_load_please_try_again_dc91444c":
      "Não foi possível carregar. Tente novamente.",
  },
  "ko-KR": {
    "opening.boot.loading": "공간을 여는 중…",
    "opening.boot.failed": "페이지를 모두 불러오지 못했습니다. 다시 시도해 주세요.",
    "opening.companion.reload": "새로고침",
    "opening.companion.retry": "다시 시도",
    "plaza_roam.loading_space_781b2744": "공간 불러오는 중",
    "plaza_roam.could_not_load_please_try_again_dc91444c":
      "불러오지 못했습니다. 다시 시도해 주세요.",
  },
  "ja-JP": {
    "opening.boot.loading": "空間を開いています…",
    "opening.boot.failed": "ページを読み込めませんでした。もう一度お試しください。",
    "opening.companion.reload": "再読み込み",
    "opening.companion.retry": "再試行",
    "plaza_roam.loading_space_781b2744": "空間を読み込み中",
    "plaza_roam.could_not_load_please_try_again_dc91444c":
      "読み込めませんでした。もう一度お試しください。",
  },
  "de-DE": {
    "opening.boot.loading": "Dein Raum wird geöffnet…",
    "opening.boot.failed": "Die Seite konnte nicht vollständig geladen werden. Versuche es erneut.",
    "opening.companion.reload": "Neu laden",
    "opening.companion.retry": "Erneut versuchen",
    "plaza_roam.loading_space_781b2744": "Raum wird geladen",
    "plaza_roam.could_not_load_please_try_again_dc91444c":
      "Laden fehlgeschlagen. Versuche es erneut.",
  },
  "fr-FR": {
    "opening.boot.loading": "Ouverture de votre espace…",
    "opening.boot.failed": "La page n’a pas pu se charger entièrement. Veuillez réessayer.",
    "opening.companion.reload": "Recharger",
    "opening.companion.retry": "Réessayer",
    "plaza_roam.loading_space_781b2744": "Chargement de l’espace",
    "plaza_roam.could_not_load_please_try_again_dc91444c":
      "Échec du chargement. Veuillez réessayer.",
  },
  "it-IT": {
    "opening.boot.loading": "Apertura del tuo spazio…",
    "opening.boot.failed": "La pagina non è stata caricata del tutto. Riprova.",
    "opening.companion.reload": "Ricarica",
    "opening.companion.retry": "Riprova",
    "plaza_roam.loading_space_781b2744": "Caricamento dello spazio",
    "plaza_roam.could_not_load_please_try_again_dc91444c": "Caricamento non riuscito. Riprova.",
  },
  "th-TH": {
    "opening.boot.loading": "กำลังเปิดพื้นที่ของคุณ…",
    "opening.boot.failed": "โหลดหน้านี้ไม่สำเร็จ โปรดลองอีกครั้ง",
    "opening.companion.reload": "โหลดใหม่",
    "opening.companion.retry": "ลองอีกครั้ง",
    "plaza_roam.loading_space_781b2744": "กำลังโหลดพื้นที่",
    "plaza_roam.could_not_load_please_try_again_dc91444c": "โหลดไม่สำเร็จ โปรดลองอีกครั้ง",
  },
  "vi-VN": {
    "opening.boot.loading": "Đang mở không gian của bạn…",
    "opening.boot.failed": "Không thể tải hết trang. Vui lòng thử lại.",
    "opening.companion.reload": "Tải lại",
    "opening.companion.retry": "Thử lại",
    "plaza_roam.loading_space_781b2744": "Đang tải không gian",
    "plaza_roam.could_not_load_please_try_again_dc91444c": "Không thể tải. Vui lòng thử lại.",
  },
};

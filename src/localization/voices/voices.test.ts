import { expect, test } from "vitest";
import { readCatalogs } from "../../../build/localization/catalogs.ts";
import { readSourceTexts } from "../../../build/localization/source-texts.ts";
import type { DisplayLocale } from "../locales.ts";

/** What the guides beside this file forbid, as far as letters tell. */
const FORBIDDEN: Partial<Record<DisplayLocale, RegExp>> = {
  "ja-JP":
    /現在、|人形|アバター|なかま|モーション|アニメーション|～|\} [部件人]|再試行してください|二本指|ショールーム|スピレーションボックス/,
  "ko-KR": /니다|[도택]하세요|펫|작성자|리소스|유효하지|쇼룸|아바타|영감 상자/,
  "th-TH": /กรุณา|รายการเพลง|พื้นผิว|[^ ]ๆ|อุปกรณ์นี้|ลองใหม่|ห้องตัวอย่าง|กล่องแรงบันดาลใจ|อวาตาร์/,
  "vi-VN": /vui lòng|nhấn|thẻ khác|thiết bị này|tài nguyên|khả dụng/i,
  "id-ID":
    /\bAnda\b|\bdapat\b|perabot|berkas|\bhewan\b|, coba lagi|, gunakan|terkonfirmasi|terlebih dahulu|\baksi\b|showroom/i,
  "en-US": /showroom(?!$)|\bcannot\b|could not|author/i,
  "es-ES": /habitaci|Reinténtalo|\breintenta\b|showroom/i,
  "pt-BR": /cômodo|showroom|quarto|\bautor\b/i,
  "de-DE": /[a-zäöüß,] Sie\b|Zimmer|Showroom|Bitte erneut/,
  "fr-FR": /espace témoin|Veuillez|\bpièce/i,
  "it-IT": /\bstanz|showroom/i,
};

/** Where a forbidden word is right, or fixed by others who show the same text. */
const ALLOWED =
  /^house_create\.|model_interaction_area|speech_|story\.|^editor\.room$|tolvane_showroom|opening\.location\.explanation|no_room|resident/;

const catalogs = readCatalogs();
const { texts, strings } = readSourceTexts();
const pageKeys = new Set([
  ...texts.flatMap(({ text }) => catalogs.aliases.get(text) ?? []),
  ...[...strings].filter((text) => catalogs.owner.has(text)),
]);

test.each(Object.keys(FORBIDDEN) as DisplayLocale[])(
  "the page keeps to its voice in %s",
  (locale) => {
    const slips = [...pageKeys]
      .filter((key) => !ALLOWED.test(key))
      .map((key) => [key, catalogs.messages(catalogs.owner.get(key)!, locale)[key]!] as const)
      .filter(([, text]) => FORBIDDEN[locale]!.test(text));
    expect(slips).toEqual([]);
  },
);

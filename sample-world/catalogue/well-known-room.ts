import { elementDefinitions } from "../../src/mobile-opening/feed/room-elements.ts";

/**
 * The room that everybody knows: many like it and write to it, and each of its names is one word, as long
 * as the services take. Nobody translates them.
 */
export const WELL_KNOWN_ROOM_ID = "f765dc7923d769e2c442cfe9a6b1caa0";

/** 60 UTF-16 units. */
export const WELL_KNOWN_RESIDENT = "น้องมะลิผู้ชอบนั่งอ่านหนังสือริมหน้าต่างทุกบ่ายวันอาทิตย์จ้า";

/** 100 characters. */
const SONG =
  "Sunnuntaiaamupäiväauringonpaisteikkunalautakukkaruukkuvesipisaraheijastuskimalluskehtolaulumuistelma";

export const wellKnownRoom = {
  share: WELL_KNOWN_ROOM_ID,
  // 200 characters.
  title:
    "Dachgeschosswohnungssonntagnachmittagsregenwetterlesestundenfensterbanksitzkissenbezugsstoffmusterbuchsammlungsregalbrettbeleuchtungslampenschirmfransenfarbtonauswahlberatungsterminvorfreudeschlafraum",
  elements: elementDefinitions.map(({ id }) => id),
  text: "墙是阴天时海的颜色。",
  asBuilt: true as const,
  row: {
    // Editors and visitors recommend it, so that it comes after a few swipes.
    is_featured: true,
    featured_rank: 7,
    favorite_count: 12_345,
    real_favorite_count: 12_345,
    comment_count: 1280,
    author: {
      // 200 UTF-16 units.
      nickname:
        "عاشقة_النوافذ_الواسعة_والضوء_الهادئ_والكتب_القديمة_والشاي_بالنعناع_والموسيقى_الناعمة_وصوت_المطر_على_السطح_ورائحة_الخبز_في_الصباح_الباكر_وحكايات_الجدات_قبل_النوم_وسماء_الليل_المليئة_بالنجوم_وغناء_البحر",
      source: "user",
      user_id: "sample-well-known",
      profile_user_id: "sample-well-known",
    },
    location: {
      // 200 UTF-16 units, and 100 characters.
      city: "Krungthepmahanakhonamonrattanakosinmahintharayutthayamahadilokphopnoppharatratchathaniburiromudomratchaniwetmahasathanamonphimanawatansathitsakkathattiyawitsanukamprasitmahanakhonanrungrueangtalotkaan",
      district:
        "Khetphranakhonfangtawantokrimmaenamchaophrayaklaisuansatharanaphonmaiyailaetalatnamchaotruthukwansao",
      country: "泰国",
      country_code: "TH",
      is_sample: true,
      source: "assigned_seed",
    },
    music: {
      day: { name: SONG, url: "{{static}}/music/morning-window.mp3" },
      night: { name: SONG, url: "{{static}}/music/star-lullaby.mp3" },
    },
  },
};

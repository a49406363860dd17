import type { DisplayLocale } from "../../localization/locales.ts";

export type OwnerStoryParagraph = {
  /** zh-CN text. */
  source: string;
  translations: Readonly<Partial<Record<Exclude<DisplayLocale, "zh-CN">, string>>>;
};

/** The official example stories: paragraphs, and for each story the ones that it is made of. */
export const ownerStoryData: {
  readonly paragraphs: readonly OwnerStoryParagraph[];
  readonly stories: readonly (readonly number[])[];
} = {
  paragraphs: [
    {
      source: "早上拉开窗帘，阳光先落在沙发上，再慢慢走到地毯中间。",
      translations: {
        "de-DE":
          "Wenn ich morgens die Vorhänge öffne, fällt die Sonne zuerst aufs Sofa und wandert dann langsam bis zur Mitte des Teppichs.",
        "en-US":
          "When I open the curtains in the morning, the sun lands on the sofa first, then slowly walks to the middle of the rug.",
        "es-ES":
          "Al abrir las cortinas por la mañana, el sol cae primero en el sofá y luego avanza despacio hasta el centro de la alfombra.",
        "fr-FR":
          "Le matin, quand j’ouvre les rideaux, le soleil se pose d’abord sur le canapé, puis avance lentement jusqu’au milieu du tapis.",
        "id-ID":
          "Saat tirai dibuka di pagi hari, matahari lebih dulu singgah di sofa, lalu perlahan berjalan ke tengah karpet.",
        "it-IT":
          "La mattina, quando apro le tende, il sole si posa prima sul divano e poi arriva piano al centro del tappeto.",
        "ja-JP":
          "朝カーテンを開けると、日差しがまずソファに落ちて、それからゆっくりラグの真ん中まで歩いていきます。",
        "ko-KR":
          "아침에 커튼을 열면 햇살이 먼저 소파에 내려앉고, 천천히 러그 한가운데까지 걸어가요.",
        "pt-BR":
          "De manhã, quando abro as cortinas, o sol pousa primeiro no sofá e depois caminha devagar até o meio do tapete.",
        "th-TH": "ตอนเช้าเมื่อเปิดม่าน แสงแดดจะตกลงบนโซฟาก่อน แล้วค่อย ๆ เดินไปถึงกลางพรม",
        "vi-VN":
          "Buổi sáng khi kéo rèm ra, nắng rơi xuống ghế sofa trước, rồi chậm rãi đi đến giữa tấm thảm.",
      },
    },
    {
      source: "睡前只留床头一盏灯，翻几页书，房间就安静下来了。",
      translations: {
        "de-DE":
          "Vor dem Schlafen lasse ich nur die Lampe am Bett an und lese ein paar Seiten, dann wird das Zimmer still.",
        "en-US":
          "Before bed I leave only the bedside lamp on and read a few pages, and the room grows quiet.",
        "es-ES":
          "Antes de dormir dejo solo la lámpara de la mesilla, leo unas páginas y la habitación se queda en calma.",
        "fr-FR":
          "Avant de dormir, je ne laisse que la lampe de chevet, je lis quelques pages, et la chambre devient silencieuse.",
        "id-ID":
          "Sebelum tidur aku hanya menyalakan lampu di samping ranjang dan membaca beberapa halaman, lalu kamar pun menjadi tenang.",
        "it-IT":
          "Prima di dormire lascio accesa solo la lampada sul comodino, leggo qualche pagina e la stanza si fa silenziosa.",
        "ja-JP": "寝る前は枕元の灯りだけを残して、本を数ページめくると、部屋が静かになります。",
        "ko-KR": "자기 전에는 머리맡 등 하나만 켜 두고 책을 몇 장 넘기면 방이 조용해져요.",
        "pt-BR":
          "Antes de dormir deixo só o abajur aceso, leio algumas páginas e o quarto fica em silêncio.",
        "th-TH": "ก่อนนอนเหลือไว้แค่โคมไฟหัวเตียง อ่านหนังสือสักสองสามหน้า แล้วห้องก็เงียบลง",
        "vi-VN":
          "Trước khi ngủ tôi chỉ để lại ngọn đèn đầu giường, đọc vài trang sách, và căn phòng lặng xuống.",
      },
    },
    {
      source: "桌子朝着窗，画累了就抬头看看天，再给绿植浇点水。",
      translations: {
        "de-DE":
          "Der Tisch steht am Fenster. Wenn ich vom Zeichnen müde bin, schaue ich in den Himmel und gieße die Pflanzen.",
        "en-US":
          "The desk faces the window. When I tire of drawing, I look up at the sky and then water the plants.",
        "es-ES":
          "La mesa mira a la ventana. Cuando me canso de dibujar, levanto la vista al cielo y riego las plantas.",
        "fr-FR":
          "Le bureau fait face à la fenêtre. Quand je me lasse de dessiner, je regarde le ciel, puis j’arrose les plantes.",
        "id-ID":
          "Meja menghadap jendela. Kalau lelah menggambar, aku menatap langit sebentar, lalu menyiram tanaman.",
        "it-IT":
          "Il tavolo guarda la finestra. Quando mi stanco di disegnare guardo un po’ il cielo e poi annaffio le piante.",
        "ja-JP": "机は窓に向いています。描き疲れたら空を見上げて、それから植物に水をあげます。",
        "ko-KR": "책상은 창을 향해 있어요. 그리다 지치면 하늘을 올려다보고, 화분에 물을 줘요.",
        "pt-BR":
          "A mesa fica de frente para a janela. Quando canso de desenhar, olho para o céu e rego as plantas.",
        "th-TH": "โต๊ะหันหน้าไปทางหน้าต่าง วาดรูปจนเหนื่อยก็เงยหน้ามองฟ้า แล้วรดน้ำต้นไม้",
        "vi-VN":
          "Bàn quay ra cửa sổ. Vẽ mệt thì ngẩng lên nhìn trời, rồi tưới cho cây một chút nước.",
      },
    },
    {
      source: "欢迎来坐坐，白天和夜晚的光都值得看一看。",
      translations: {
        "de-DE":
          "Komm gern vorbei und setz dich: Das Licht ist am Tag und in der Nacht sehenswert.",
        "en-US": "Come in and sit for a while; the light is worth seeing by day and by night.",
        "es-ES": "Ven a sentarte un rato: la luz merece verse de día y de noche.",
        "fr-FR":
          "Viens t’asseoir un moment : la lumière vaut le coup d’œil, de jour comme de nuit.",
        "id-ID": "Silakan mampir dan duduk; cahayanya indah, siang maupun malam.",
        "it-IT": "Vieni a sederti un po’: la luce merita uno sguardo, di giorno e di notte.",
        "ja-JP": "ゆっくり座っていってください。昼の光も夜の光も、なかなかいいですよ。",
        "ko-KR": "와서 잠깐 앉았다 가세요. 낮의 빛도 밤의 빛도 볼 만하답니다.",
        "pt-BR": "Venha se sentar um pouco: a luz vale a visita, de dia e de noite.",
        "th-TH": "แวะมานั่งเล่นได้นะ แสงทั้งกลางวันและกลางคืนสวยน่าดู",
        "vi-VN": "Mời bạn ghé ngồi chơi; ánh sáng ban ngày và ban đêm đều đáng ngắm.",
      },
    },
  ],
  stories: [
    [0, 3],
    [1, 3],
    [2, 3],
  ],
};

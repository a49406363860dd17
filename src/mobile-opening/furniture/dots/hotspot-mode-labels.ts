type ModeLabels = readonly [title: string, dots: string, hidden: string, icons: string];

const ENGLISH: ModeLabels = ["Furniture markers", "Light dots", "Hidden", "Icons"];

const LABELS = new Map<string, ModeLabels>([
  ["zh", ["家具交互标记", "光点", "隐藏", "图标"]],
  ["es", ["Marcadores de muebles", "Puntos de luz", "Ocultos", "Iconos"]],
  ["pt", ["Marcadores de móveis", "Pontos de luz", "Ocultos", "Ícones"]],
  ["de", ["Möbelmarkierungen", "Lichtpunkte", "Ausblenden", "Symbole"]],
  ["fr", ["Repères des meubles", "Points lumineux", "Masqués", "Icônes"]],
  ["it", ["Indicatori dei mobili", "Punti luminosi", "Nascosti", "Icone"]],
  ["ja", ["家具の操作マーカー", "光点", "非表示", "アイコン"]],
  ["ko", ["가구 상호작용 표시", "빛점", "숨기기", "아이콘"]],
  ["id", ["Penanda furnitur", "Titik cahaya", "Tersembunyi", "Ikon"]],
  ["th", ["เครื่องหมายเฟอร์นิเจอร์", "จุดแสง", "ซ่อน", "ไอคอน"]],
  ["vi", ["Dấu tương tác đồ nội thất", "Điểm sáng", "Ẩn", "Biểu tượng"]],
]);

/** For a settings screen outside this page, which has none of its catalogues. */
export const hotspotModeLabels = (locale: unknown): ModeLabels =>
  LABELS.get(String(locale).split(/[-_]/)[0]) ?? ENGLISH;

/** The rooms' music as it is written down. */

export interface Song {
  /** The file's name. */
  key: string;
  name: string;
  period: "day" | "night";
  bpm: number;
  beats: 3 | 4;
  lead: "piano" | "electricPiano" | "bell" | "guitar";
  /** Chords broken into eighths, or laid down whole over brushes. */
  backing: "piano" | "guitar" | "lounge";
  /** One chord a bar. The first two bars also open the song, and the last one is left to ring. */
  chords: string;
  /** Bars between "|". A note lasts a beat, or as many as follow its colon; "-" is a rest. */
  melody: string;
}

export const songs: readonly Song[] = [
  {
    key: "morning-window",
    name: "晨光小调",
    period: "day",
    bpm: 78,
    beats: 4,
    lead: "piano",
    backing: "guitar",
    chords: "Cmaj7 Fmaj7 Am7 G Fmaj7 Em7 Dm7 G Am7 Em7 Fmaj7 C Dm7 Em7 Fmaj7 G Cadd9",
    melody: `E5 G5:.5 E5:.5 D5 E5 | C5:3 A4 | C5 E5:.5 C5:.5 B4 C5 | D5:3 - |
      A5:1.5 G5:.5 E5 C5 | G5:1.5 E5:.5 D5 B4 | A4 C5 F5 E5 | D5:3 - |
      - E5 A5 B5 | G5:3 E5 | A5 C6:.5 A5:.5 G5 F5 | E5:3 - |
      F5:1.5 E5:.5 D5 A4 | B4 D5 G5:2 | A5 G5 E5 C5 | D5:2 B4 D5 | C5:4`,
  },
  {
    key: "afternoon-tea",
    name: "午后的茶",
    period: "day",
    bpm: 82,
    beats: 4,
    lead: "bell",
    backing: "lounge",
    chords: "Bbmaj7 Am7 Gm7 Fmaj7 Bbmaj7 Am7 Gm7 C7 Dm7 Am7 Bbmaj7 Fmaj7 Gm7 Am7 Bbmaj7 C7 Fmaj7",
    melody: `-:.5 D5:.5 F5:.5 A5:1.5 F5 | G5:1.5 E5:2.5 | -:.5 Bb4:.5 D5:.5 F5:1.5 D5 | E5:1.5 C5:2.5 |
      -:.5 D5:.5 F5:.5 A5:1.5 C6 | G5:1.5 E5:1.5 C5 | D5 F5:.5 D5:1.5 Bb4 | C5:3 - |
      A5:1.5 F5:.5 E5 F5 | E5:1.5 C5:2.5 | D5 F5 A5:.5 G5:.5 F5 | A5:3 - |
      Bb5:1.5 A5:.5 G5 D5 | E5:1.5 G5:2.5 | F5 D5:.5 F5:1.5 A5 | G5:2 E5:2 | F5:4`,
  },
  {
    key: "balcony-waltz",
    name: "阳台圆舞曲",
    period: "day",
    bpm: 72,
    beats: 3,
    lead: "guitar",
    backing: "piano",
    chords: "G Cmaj7 G D Em7 Bm7 Cmaj7 D Cmaj7 D Bm7 Em7 Am7 Bm7 Cmaj7 D Gadd9",
    melody: `B4 D5 G5 | E5:2 G5 | D5:1.5 B4:.5 G4 | A4:3 | B4 E5 G5 | F#5:2 D5 | E5:1.5 D5:.5 C5 | D5:3 |
      E5 G5 B5 | A5:2 F#5 | D5 F#5 A5 | G5:2 E5 | C5:1.5 E5:.5 G5 | F#5 D5 B4 | C5 E5 G5 |
      F#5:2 A5 | G5:3`,
  },
  {
    key: "lamp-light",
    name: "灯下",
    period: "night",
    bpm: 62,
    beats: 4,
    lead: "piano",
    backing: "piano",
    chords: "Ebadd9 Abmaj7 Cm7 Bb Abmaj7 Gm7 Fm7 Bb Cm7 Gm7 Abmaj7 Eb Fm7 Gm7 Abmaj7 Bb Ebadd9",
    melody: `G4 Bb4 F5:2 | Eb5:3 C5 | Eb5:2 D5 C5 | Bb4:4 | C5 Eb5 G5:2 | F5:3 D5 | Eb5:2 C5 Ab4 | Bb4:3 - |
      G5:2 F5 Eb5 | D5:3 Bb4 | C5 Eb5 Ab5:2 | G5:4 | Ab5:1.5 G5:.5 F5 C5 | D5:2 Bb4:2 | C5:2 Eb5 G5 |
      F5:3 D5 | Eb5:4`,
  },
  {
    key: "late-train",
    name: "晚归",
    period: "night",
    bpm: 66,
    beats: 4,
    lead: "electricPiano",
    backing: "lounge",
    chords: "Am7 Dm7 G7 Cmaj7 Fmaj7 Dm7 Em7 Am7 Fmaj7 Em7 Dm7 Cmaj7 Fmaj7 G7 Dm7 Em7 Am7",
    melody: `- E5:.5 G5:.5 E5 C5 | D5:3 A4 | B4:1.5 D5:.5 F5 D5 | E5:4 | - A4:.5 C5:.5 E5 G5 | F5:2 E5 D5 |
      B4:1.5 D5:.5 B4 G4 | A4:3 - | A5:2 G5 E5 | G5:1.5 D5:2.5 | F5:2 E5 C5 | E5:1.5 B4:2.5 |
      A4 C5 E5:2 | D5:1.5 F5:.5 D5 B4 | C5:2 A4 C5 | B4:2 G4:2 | A4:4`,
  },
  {
    key: "star-lullaby",
    name: "星星摇篮曲",
    period: "night",
    bpm: 58,
    beats: 3,
    lead: "bell",
    backing: "guitar",
    chords: "Dadd9 Gmaj7 D A Bm7 F#m7 Gmaj7 A Gmaj7 D Em7 Bm7 Gmaj7 F#m7 Em7 A Dadd9",
    melody: `F#5:2 A5 | B5:2 F#5 | A5 F#5 D5 | E5:3 | D5:2 F#5 | A5:2 E5 | F#5 D5 B4 | C#5:3 |
      B4 D5 G5 | F#5:3 | G5 E5 B4 | D5:3 | B5:2 G5 | A5:2 E5 | G5 F#5 E5 | E5:2 C#5 | D5:3`,
  },
];

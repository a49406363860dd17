import { expect, onTestFinished, test, vi } from "vitest";
import {
  formatDisplayDate,
  formatSampleAge,
  formatSampleTimeLabel,
  readDisplayLocale,
} from "./mobile-display-format.ts";

test("dates show in the locale's own way, and what is no date shows nothing", () => {
  const date = new Date(2026, 8, 30, 15, 4);
  expect(formatDisplayDate(date, "de_DE", "date")).toBe("30.9.2026");
  expect(formatDisplayDate(date.toISOString(), "de-DE")).toContain("15:04");
  expect(formatDisplayDate(0, "en-US")).toBe(new Date(0).toLocaleString("en-US"));
  for (const value of ["", null, undefined, "soon"]) expect(formatDisplayDate(value)).toBe("");
});

test("a service's time without a zone is UTC, wherever the visitor is", () => {
  vi.stubEnv("TZ", "Asia/Shanghai");
  onTestFinished(() => void vi.unstubAllEnvs());
  const [moment, hour] = [new Date(Date.UTC(2026, 8, 1, 8, 30)), 60 * 60_000];
  expect(moment.getHours()).toBe(16);
  for (const text of ["2026-09-01T08:30", "2026-09-01 08:30:00.000000", "2026-09-01t08:30:00z"])
    expect(formatDisplayDate(text, "de-DE"), text).toBe(formatDisplayDate(moment, "de-DE"));
  expect(formatDisplayDate("2026-09-01T08:30+07:00", "de-DE")).toBe(
    formatDisplayDate(moment.getTime() - 7 * hour, "de-DE"),
  );
});

test("authored ages turn into the locale's relative time", () => {
  const cases: [label: string, age: string, time: string][] = [
    ["3天前", "3 days ago", "3 days ago"],
    [" 2 个月前 ", "2 months ago", "2 months ago"],
    ["昨天", "yesterday", "yesterday"],
    ["刚刚", "now", "now"],
    ["2 月前", "2 months ago", "2 月前"],
    ["上周", "", "last week"],
    ["片刻前", "", "1 minute ago"],
    ["99999999999999999天前", "", "99999999999999999天前"],
    ["很久以前", "", "很久以前"],
  ];
  for (const [label, age, time] of cases) {
    expect(formatSampleAge(label, null, "en-US"), label).toBe(age);
    expect(formatSampleTimeLabel(label, "en-US"), label).toBe(time);
    expect(formatSampleTimeLabel(label, "zh-CN")).toBe(label);
  }
  expect(formatSampleAge("很久以前", 0, "en-US")).toBe(formatDisplayDate(0, "en-US"));
});

test("the display locale comes from the text runtime, then from the page", () => {
  const page = (locale: string | undefined, lang: string) =>
    ({
      marquilDisplayLocale: locale && { locale },
      document: { documentElement: { lang } },
    }) as unknown as typeof globalThis;
  expect(readDisplayLocale(page("pt_PT", "ko"))).toBe("pt-BR");
  expect(readDisplayLocale(page(undefined, "ko"))).toBe("ko-KR");
  expect(readDisplayLocale(page(undefined, ""))).toBe("en-US");
});

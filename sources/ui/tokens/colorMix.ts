/** Interpolates between two "#RRGGBB" colours; `t` runs from 0 to 1. */
export function mixHex(from: string, to: string, t: number): string {
  const mixed = [1, 3, 5].map((start) => {
    const a = Number.parseInt(from.slice(start, start + 2), 16);
    const b = Number.parseInt(to.slice(start, start + 2), 16);
    return Math.round(a + (b - a) * t)
      .toString(16)
      .padStart(2, "0");
  });
  return `#${mixed.join("").toUpperCase()}`;
}

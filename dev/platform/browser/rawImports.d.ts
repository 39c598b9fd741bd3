/** Vite imports such a file as its text. */
declare module "*?raw" {
  const source: string;
  export default source;
}

/** What the bundler makes of an imported font: a number on the phone, an address in the browser. */
declare module "*.ttf" {
  const file: string | number;
  export default file;
}

/** The bundler turns an imported font into an asset id on the phone and a URL in the browser. */
declare module "*.ttf" {
  const file: string | number;
  export default file;
}

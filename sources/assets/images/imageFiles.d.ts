/** What the bundler makes of an imported picture: a number on the phone, an address in the browser. */
declare module "*.png" {
  const picture: import("react-native").ImageURISource | number;
  export default picture;
}

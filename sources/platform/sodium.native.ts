/*
 * Gives the phone the native libsodium binding, under the browser form's export name.
 */
import sodium from "react-native-libsodium";

export { sodium };

/*
 * Gives the browser the fuller "sumo" build of libsodium, under the phone form's export name.
 */
import sodium from "libsodium-wrappers-sumo";

export { sodium };

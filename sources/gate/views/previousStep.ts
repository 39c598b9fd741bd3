import type { GateViewProps } from "./viewProps";

/** Goes to the step before the one that is shown. Null where the way back leads out of the gate. */
export function previousStep({ session, state }: GateViewProps): (() => void) | null {
  const { store } = session;
  const { view, profiles } = state;
  switch (view) {
    case "creating":
      return () => {
        const { active } = session.serverProfiles();
        store.select(active);
        store.navigate(active && profiles.length === 1 ? "locked" : session.accountsView());
      };
    case "recovering":
    case "connecting":
      return () => store.navigate(profiles.length > 0 ? "add-account" : "no-profiles");
    case "no-profiles":
    case "add-account":
      return profiles.length > 0 ? () => store.navigate("chooser") : null;
    case "locked":
      return profiles.length > 1 ? () => store.navigate("chooser") : null;
    case "recovery-confirmation":
      // The new key is shown nowhere else, so this step is left only by its own buttons.
      return () => undefined;
    default:
      return null;
  }
}

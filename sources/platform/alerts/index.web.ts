/*
 * Asks a yes/no question in a modal dialog built by hand and removed once it closes. Buttons, the
 * Escape key and the abort signal all end in the same close event, which does the cleanup and
 * settles the promise from the dialog's return value.
 */
import { onAbort } from "@zanvo/zoda/lib/abort";

export interface Question {
  readonly title: string;
  readonly message: string;
  readonly yes: string;
  readonly no: string;
  /** Dismisses the dialog, on devices that support it. */
  readonly signal?: AbortSignal | undefined;
}

/** Shows a yes/no dialog. Dismissing it counts as no. */
export function ask({ title, message, yes, no, signal }: Question): Promise<boolean> {
  const dialog = document.createElement("dialog");
  dialog.style.cssText =
    "max-width: 300px; overflow-wrap: anywhere; border: 0; border-radius: 12px; font: 15px sans-serif; color-scheme: light";
  const form = document.createElement("form");
  // With this method a click on a button closes the dialog and makes the button's value its return
  // value, without sending anything.
  form.method = "dialog";
  const buttons = document.createElement("div");
  buttons.style.cssText = "display: flex; justify-content: end; gap: 8px";
  buttons.append(button(no, ""), button(yes, "yes"));
  form.append(element("h3", title), element("p", message), buttons);
  dialog.append(form);
  document.body.append(dialog);
  dialog.showModal();
  return new Promise((resolve) => {
    // Closing without a value leaves the return value empty, so an abort resolves to false.
    const stopListening = onAbort(signal, () => dialog.close());
    dialog.addEventListener("close", () => {
      stopListening();
      dialog.remove();
      resolve(dialog.returnValue === "yes");
    });
  });
}

function element(name: string, text: string): HTMLElement {
  const created = document.createElement(name);
  // Set as text, so markup in a title or message is shown literally.
  created.textContent = text;
  return created;
}

function button(label: string, value: string): HTMLElement {
  const created = element("button", label) as HTMLButtonElement;
  created.value = value;
  created.style.cssText =
    "padding: 12px; border: 0; background: none; font: inherit; color: #1a56c4";
  return created;
}

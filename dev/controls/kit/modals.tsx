/*
 * Shows modals and dialogs behind buttons that open them, with a modal's header alone at the end.
 * Two helpers wrap a sample modal and a sample dialog in opener, which supplies the close
 * callback, and the variants override single props. The busy example adds Held around this to
 * control the loading state.
 */
import { ControlText } from "@zanvo/zoda/ui/controls/text/controlText";
import { Dialog, Field, Toggle } from "@zanvo/zoda/ui/controls/uiKit";
import {
  type DialogProps,
  ModalHeader,
  StandardModal,
  type StandardModalProps,
} from "@zanvo/zoda/ui/overlays/standardModal";
import type { ReactElement } from "react";
import { type ControlFamily, Held, opener, press } from "../family";

/**
 * Overrides replace whole props and are not merged: passing primary drops the default label and
 * its onPress together. A key set to undefined also overrides, which is how primary: undefined
 * removes the default button.
 */
function modal(label: string, props: Partial<StandardModalProps> = {}): ReactElement {
  // The nested children win over any children in the spread, so the fallback to the Name field has
  // to be written out here.
  return opener(label, (close) => (
    <StandardModal
      visible
      title="Rename the session"
      subtitle="Everybody who works on it sees the new name."
      icon="pencil"
      onClose={close}
      primary={{ label: "Rename", onPress: close }}
      {...props}
    >
      {props.children ?? <Field label="Name" defaultValue="Release" />}
    </StandardModal>
  ));
}

function dialog(label: string, props: Partial<DialogProps> = {}): ReactElement {
  return opener(label, (close) => (
    <Dialog
      visible
      title="Remove this computer?"
      description="Its sessions stay, but nobody can reach them until it is paired again."
      onClose={close}
      confirmLabel="Remove"
      onConfirm={close}
      {...props}
    />
  ));
}

const longText = (
  <ControlText>
    {Array.from({ length: 40 }, (_, line) => `Line ${line + 1} of a long text.`).join("\n")}
  </ControlText>
);

/**
 * The busy value is held outside the opener, and Rename sets it to true. The toggle in the footer
 * can set it back to false.
 */
export const modals: ControlFamily = {
  title: "Modals and dialogs",
  states: {
    Modals: [
      modal("Modal"),
      modal("Danger", { primary: { label: "Delete", tone: "danger" } }),
      modal("Scrolling", { children: longText }),
      modal("Large", { size: "lg", fill: true }),
      modal("Without a footer", { primary: undefined }),
      modal("With another one above", { children: modal("Open another") }),
    ],
    "While it is busy nothing closes it": (
      <Held initial={false}>
        {(busy, change) =>
          modal("Busy modal", {
            busy,
            primary: { label: "Rename", loading: busy, onPress: () => change(true) },
            footerStart: <Toggle label="Busy" value={busy} onChange={change} />,
          })
        }
      </Held>
    ),
    Dialogs: [
      dialog("Dialog"),
      dialog("Only to close", { confirmLabel: undefined }),
      dialog("Without buttons", { hideFooter: true }),
    ],
    "A modal's header alone": (
      <ModalHeader title="Sessions" subtitle="On all your computers" icon="list" onClose={press} />
    ),
  },
};

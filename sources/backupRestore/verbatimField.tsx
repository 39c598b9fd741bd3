import type { ControlFieldProps } from "@zanvo/zoda/ui/controls/fields/textFields";
import { Field } from "@zanvo/zoda/ui/controls/uiKit";
import type { ReactElement } from "react";

/** A text field for keys, paths and names, which the keyboard must not capitalize or correct. */
export function VerbatimField(props: ControlFieldProps): ReactElement {
  return <Field autoCapitalize="none" autoCorrect={false} {...props} />;
}

/*
 * Lays out a complete form and then its building blocks: option rows, picker rows, key and value
 * rows and table cells. All of it is static JSX with fixed props, so selected, checked and
 * disabled are written out for the state to be shown, and nothing here holds state. Controls that
 * need a handler get the shared press callback. Examples with several parts sit in fragments,
 * whose fixed children need no keys.
 */
import {
  Badge,
  Button,
  Checkbox,
  ChoiceCard,
  Field,
  FormBody,
  FormControl,
  FormDescription,
  FormFooter,
  FormHeader,
  FormPanel,
  FormSurface,
  KeyValueRow,
  OptionRow,
  RichPickerRow,
  TableCellText,
} from "@zanvo/zoda/ui/controls/uiKit";
import { FormCancelButton } from "@zanvo/zoda/ui/forms/formSurface";
import { type ControlFamily, press } from "../family";

/**
 * Kept as a constant and passed as an expression, so the curly quotes and the full stop reach
 * FormDescription as one plain string.
 */
const instruction = "Open Zanvo on the computer and choose “Connect a device”.";

/**
 * The two Project controls differ on purpose: the first has a placeholder and no value, the second
 * has a value and is disabled. Options crosses selected with disabled, giving rows with neither,
 * with one and with both, then repeats the selected case as a ChoiceCard. In the key and value
 * rows the value is a string, the number 0 or an element; 0 is falsy, so it shows whether a real
 * zero is still drawn.
 */
export const forms: ControlFamily = {
  title: "Forms",
  width: 480,
  states: {
    "A form": (
      <FormSurface>
        <FormHeader
          icon="desktop"
          title="Pair a computer"
          titleNote="step 1 of 2"
          onClose={press}
        />
        <FormDescription>{instruction}</FormDescription>
        <FormBody>
          <Field label="Code" placeholder="ABCDE 12345" hint="Ten letters and digits." />
          <FormControl
            label="Account"
            value="River Stone"
            hint="It keeps the pairing."
            onPress={press}
          />
          <FormControl label="Project" placeholder="Choose one" onPress={press} />
          <FormControl label="Project" value="Website" disabled onPress={press} />
          <Checkbox label="Keep me signed in" checked onPress={press} />
          <FormPanel title="Good to know" description="The code is good for two minutes." />
        </FormBody>
        <FormFooter>
          <FormCancelButton label="Cancel" onPress={press} />
          <Button label="Pair" variant="primary" onPress={press} />
        </FormFooter>
      </FormSurface>
    ),
    Options: (
      <>
        <OptionRow
          title="At rest"
          description="With a description"
          icon="desktop"
          onPress={press}
        />
        <OptionRow
          title="Selected"
          description="With a description"
          icon="desktop"
          selected
          onPress={press}
        />
        <OptionRow title="Disabled" icon="desktop" disabled onPress={press} />
        <OptionRow title="Selected, disabled" icon="desktop" selected disabled onPress={press} />
        <ChoiceCard
          title="As a card"
          description="With a description"
          icon="desktop"
          selected
          onPress={press}
        />
      </>
    ),
    "Rows that open something": (
      <>
        <RichPickerRow
          title="Studio"
          titleNote="this computer"
          description="Linux, online"
          icon="desktop"
          tag="Default"
          chevron
          onPress={press}
        />
        <RichPickerRow
          title="Laptop"
          description="Offline since Monday"
          icon="desktop"
          actionLabel="Connect"
          selected
          onPress={press}
        />
        <RichPickerRow
          title="Server"
          description="No access"
          icon="server"
          actionLabel="Connect"
          disabled
          onPress={press}
        />
      </>
    ),
    "Keys and values": (
      <>
        <KeyValueRow label="Name" value="Studio" />
        <KeyValueRow label="Sessions" value={0} />
        <KeyValueRow label="State" value={<Badge label="Online" tone="success" />} />
        <KeyValueRow label="At the end" value="1.4.0" atEnd last />
      </>
    ),
    "Cells of a table": (
      <>
        <TableCellText title="Website" detail="12 files" />
        <TableCellText title="Plain" plain />
        <TableCellText title="Muted" muted align="end" />
      </>
    ),
  },
};

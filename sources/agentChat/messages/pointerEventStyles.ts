import { pointerEventStyles } from "@zanvo/zoda/ui/controls/styles/pointerEventStyles";

/** `boxNone`: a layer takes no touches itself, while its children do. */
export const agentPointerEventStyles = { boxNone: pointerEventStyles.boxNone } as const;

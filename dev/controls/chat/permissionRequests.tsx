/*
 * Shows the footer that asks for permission to use a tool, in its normal forms and when an answer
 * hangs or fails. One helper supplies a pending Bash request whose answers succeed, and the
 * samples override props or single actions. The failures appear after a button is pressed.
 */
import { AgentPermissionFooter, type AgentPermissionFooterProps } from "@zanvo/zoda/agentChat";
import { permissionLabels } from "@zanvo/zoda/app/transcript/requests/permissionTexts";
import type { ReactElement } from "react";
import type { ControlFamily } from "../family";

const confirm = async () => {};
/**
 * Never settles, which keeps the answer in flight for as long as the page is open.
 */
const hang = () => new Promise(() => {});
/**
 * Returns a handler, so the rejection is created on a press and not at load. fail(409) rejects
 * with that status; fail() leaves the status undefined, like a lost reply.
 */
const fail = (status?: number) => () =>
  Promise.reject(Object.assign(new Error("Failed."), { status }));

function footer(
  props: Partial<AgentPermissionFooterProps>,
  handlers: Partial<AgentPermissionFooterProps["actions"]> = {},
): ReactElement {
  // Handlers replace single actions, while an actions object in props would replace the whole set.
  return (
    <AgentPermissionFooter
      permission={{ id: "sample", status: "pending" }}
      sessionId="sample"
      toolName="Bash"
      labels={permissionLabels("Bash")}
      actions={{ approvePermission: confirm, denyPermission: confirm, ...handlers }}
      {...props}
    />
  );
}

const native = (nativeApprovalActions: string[]) => ({
  toolInput: { nativeRuntimeApproval: true, nativeApprovalActions },
});

export const permissionRequests: ControlFamily = {
  title: "Permission requests",
  width: 380,
  states: {
    "A command": footer({}),
    "An edit": footer({ toolName: "Edit" }),
    "With stop": footer({ isCodex: true }),
    "A native runtime": footer(native(["accept", "decline", "cancel"])),
    "No supported answer": footer(native(["shrug"])),
    "Settled elsewhere": footer({ externallyResolving: true }),
    "Allow stays in flight": footer({}, { approvePermission: hang }),
    "Allow is rejected": footer({}, { approvePermission: fail(409) }),
    "Allow is lost, and can be checked": footer(
      {},
      { approvePermission: fail(), readPermissionStatus: async () => "pending" },
    ),
    "Allowing all edits half fails": footer(
      { toolName: "Edit" },
      { updateSessionPermissionMode: fail() },
    ),
  },
};

/** Sorts the tools of all agents by what they do. */

const TOOLS_BY_KIND = {
  command: ["znv_bash", "Bash", "CodexBash", "execute"],
  read: ["znv_read", "Read"],
  edit: [
    "znv_edit",
    "znv_patch",
    "znv_apply_patch",
    "znv_write_file",
    "edit",
    "Edit",
    "MultiEdit",
    "Write",
  ],
  search: ["znv_grep", "znv_glob", "Grep", "Glob"],
  list: ["znv_ls"],
};

export const TASK_LIST_TOOL = "znv_todo";
export const SUBAGENT_TOOL = "Task";

export type ToolKind = keyof typeof TOOLS_BY_KIND;

/**
 * Object.keys is typed as string[], so the cast brings the kinds back.
 */
const TOOL_KINDS = Object.keys(TOOLS_BY_KIND) as ToolKind[];

/**
 * Names must match exactly, including case, which is why both "edit" and "Edit" are listed. An
 * unlisted name such as "Task" gives undefined.
 */
export function toolKindOf(toolName: string): ToolKind | undefined {
  return TOOL_KINDS.find((kind) => TOOLS_BY_KIND[kind].includes(toolName));
}

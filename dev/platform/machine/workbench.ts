import type { HumanTasks } from "../notifications/humanTasks";
import type { Files } from "./files";
import type { ProjectFolder } from "./projectFolder";

/** What the scripted agent works with. */
export interface Workbench {
  readonly folder: ProjectFolder;
  readonly files: Files;
  readonly humanTasks: HumanTasks;
}

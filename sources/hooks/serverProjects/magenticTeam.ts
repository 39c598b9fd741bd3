/** The multi-agent team of a project. A team is accepted whole or not at all. */
import { isDistinct } from "@zanvo/zoda/lib/schemas";
import * as v from "valibot";

function trimmedText(maximum: number) {
  return v.pipe(
    v.string(),
    v.nonEmpty(),
    v.maxLength(maximum),
    v.check((text) => text === text.trim()),
  );
}

const roleSchema = v.object({
  roleId: v.picklist([
    "manager",
    "coder_1",
    "coder_2",
    "coder_3",
    "reviewer",
    "planner",
    "security",
    "debugger",
  ]),
  label: trimmedText(100),
  model: v.pipe(
    trimmedText(300),
    v.check((model) => !/^(?:auto|default)$/i.test(model)),
  ),
  reasoning: v.picklist(["auto", "low", "medium", "high", "xhigh"]),
  integrationAccountId: trimmedText(200),
});

const teamSchema = v.object({
  /** Names the exact team that was reviewed. */
  digest: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/)),
  teamRoles: v.pipe(
    v.array(roleSchema),
    v.minLength(3),
    v.maxLength(8),
    v.check((roles) => isDistinct(roles.map(({ roleId }) => roleId))),
    v.someItem(({ roleId }) => roleId === "manager"),
  ),
});

export type ProjectMagenticTeamRole = v.InferOutput<typeof roleSchema>;
export type ProjectMagenticTeam = v.InferOutput<typeof teamSchema>;

/** Null means that the project has no team; undefined that the value is missing or unusable. */
export function parseProjectMagenticTeam(value: unknown): ProjectMagenticTeam | null | undefined {
  if (value === null) return null;
  const team = v.safeParse(teamSchema, value);
  return team.success ? team.output : undefined;
}

/*
 * Shows session, project and machine marks, first on their own and then as the leading part of
 * list rows. The rows receive plain indicator data rather than elements. The context around them
 * supplies the set of marks, so that data and the drawing of it stay separate.
 */
import { MachineGlyph } from "@zanvo/zoda/sessionMarks/machineGlyph";
import { ProjectFolderGlyph } from "@zanvo/zoda/sessionMarks/projectGlyph";
import { ROW_INDICATOR_MARKS } from "@zanvo/zoda/sessionMarks/rowIndicatorMarks";
import { SESSION_ACCENT_PALETTE } from "@zanvo/zoda/sessionMarks/sessionColors";
import { SessionIdentityGlyph } from "@zanvo/zoda/sessionMarks/sessionIdentityGlyphs";
import { SessionFailureMark, SessionMark } from "@zanvo/zoda/sessionMarks/sessionMark";
import {
  RowIndicatorContext,
  type RowIndicatorValue,
} from "@zanvo/zoda/ui/controls/lists/rowIndicators";
import { ListRow } from "@zanvo/zoda/ui/controls/uiKit";
import { View } from "react-native";
import type { ControlFamily } from "../family";

/**
 * Each key is both the row's title and its React key, so titles must differ. Object.entries keeps
 * this order for such text keys, but a title that is a whole number, such as "7", would move to
 * the front.
 */
const ROWS: Readonly<Record<string, RowIndicatorValue>> = {
  "Mobile App": { project: { id: "abc", title: "Mobile App" } },
  "Upgrade the build": { session: { id: "a", thinking: true } },
  "Migrate the schema": { session: { id: "b", attention: "awaiting" } },
  "Fix the flaky test": { session: { id: "c", attention: "error" } },
  "Review the release notes": { session: { id: "d", attention: "warning" } },
  "Work laptop": { machine: { kind: "laptop", offline: false, status: "Online" } },
  "Build server": { machine: { kind: "server", offline: true, status: "Offline" } },
};

/**
 * Accents are keyed by colour, which requires the palette to hold no colour twice. The machine
 * kinds are marked as const so that they stay literal types instead of widening to string when
 * mapped.
 */
export const sessionMarks: ControlFamily = {
  title: "Session marks and row indicators",
  states: {
    "Read, unread, running, failed": (
      <>
        <SessionMark session={{ id: "a" }} />
        <SessionMark session={{ id: "a" }} unread />
        <SessionMark session={{ id: "a" }} running />
        <SessionFailureMark />
      </>
    ),
    Accents: SESSION_ACCENT_PALETTE.map((color) => (
      <SessionIdentityGlyph key={color} kind="chat" color={color} size={20} />
    )),
    "Projects: plain, tight, favourite": (
      <>
        <ProjectFolderGlyph projectId="a" title="web-app" />
        <ProjectFolderGlyph projectId="b" title="api" tight />
        <ProjectFolderGlyph projectId="c" title="Docs" favorite />
      </>
    ),
    Machines: (["laptop", "desktop", "server", "phone"] as const).map((kind) => (
      <MachineGlyph key={kind} kind={kind} />
    )),
    "In rows": (
      <RowIndicatorContext value={ROW_INDICATOR_MARKS}>
        <View style={{ width: 280 }}>
          {Object.entries(ROWS).map(([title, indicator]) => (
            <ListRow key={title} title={title} leading={indicator} />
          ))}
        </View>
      </RowIndicatorContext>
    ),
  },
};

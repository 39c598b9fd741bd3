/*
 * Shows avatars of people and agents with one input varied at a time: sizes share a name, and the
 * ring samples share a name too, so what differs between those comes from the seed.
 */
import { AgentAvatar, UserAvatar } from "@zanvo/zoda/ui/controls/uiKit";
import type { ControlFamily } from "../family";

export const avatars: ControlFamily = {
  title: "Avatars",
  states: {
    "A person, by size": [16, 24, 36, 40, 64].map((size) => (
      <UserAvatar key={size} name="River Stone" size={size} />
    )),
    "One initial, no name": (
      <>
        <UserAvatar name="stone" />
        <UserAvatar />
      </>
    ),
    "Rings by seed": ["a", "b", "c", "d"].map((seed) => (
      <UserAvatar key={seed} name="River Stone" seed={seed} />
    )),
    "An agent": (
      <>
        <AgentAvatar label="Agent" />
        <AgentAvatar label="Agent" size={40} accentColor="#E18D45" />
      </>
    ),
  },
};

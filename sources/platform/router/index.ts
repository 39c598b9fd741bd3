/*
 * Chooses one router when the module loads, and every importer shares it: the browser's history if
 * there is a page to use, otherwise a list in memory.
 */
import { useStore } from "@zanvo/zoda/lib/useStore";
import { pageWindow } from "../browser/page";
import { clientTarget } from "../target";
import { createHistoryRouter } from "./historyRouter";
import { createMemoryRouter } from "./memoryRouter";
import type { Router } from "./routerTypes";

/**
 * The target is asked first because a browser build that runs as the phone has a window too.
 */
const page = clientTarget() === "phone" ? null : pageWindow();

export const router: Router = page ? createHistoryRouter(page) : createMemoryRouter();

/** The current in-app path, with its query. */
export function useCurrentPath(): string {
  return useStore(router);
}

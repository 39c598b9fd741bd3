/** The import surface of background tasks: the store, its actions and the panel. */
export * from "@zanvo/zoda/sync/backgroundTaskActions";
export * from "@zanvo/zoda/sync/backgroundTaskRecord";
export * from "@zanvo/zoda/sync/backgroundTasks";
export { BackgroundTaskPanel, type BackgroundTaskPanelProps } from "./backgroundTaskPanel";

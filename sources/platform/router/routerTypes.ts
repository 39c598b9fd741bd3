export interface Router {
  /** The current in-app path, with its query. */
  getSnapshot(): string;
  subscribe(listener: () => void): () => void;
  push(path: string): void;
  replace(path: string): void;
  /** False if there is no earlier entry of this app to return to. */
  back(): boolean;
}

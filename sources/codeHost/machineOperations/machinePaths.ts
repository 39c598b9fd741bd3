/** Paths on a machine, which may run Windows or a POSIX system whatever this device runs. */

/** Resolves a leading "~" against the root. Any other path is left for the machine to interpret. */
export function resolveMachineControlPath(root: string, path: string): string {
  const base = root.trim();
  const target = path.trim();
  if (target === "~") return base;
  if (!/^~[/\\]/.test(target)) return target;
  return `${withoutTrailingSeparators(base)}${separatorOf(base)}${target.slice(2)}`;
}

export function childPath(base: string, name: string): string {
  return /[/\\]$/.test(base) ? `${base}${name}` : `${base}${separatorOf(base)}${name}`;
}

/** Both parts use "/". The parent is empty for a name at the top or directly under "/". */
export function splitPath(path: string): { readonly parent: string; readonly name: string } {
  const normalized = withoutTrailingSeparators(path).replaceAll("\\", "/");
  const slash = normalized.lastIndexOf("/");
  return { parent: normalized.slice(0, Math.max(slash, 0)), name: normalized.slice(slash + 1) };
}

/** The three forms in which file lists show a path. */
export function describeFilePath(fullPath: string) {
  const { parent, name } = splitPath(fullPath);
  return { fileName: name, filePath: parent, fullPath };
}

export function isWindowsPath(path: string): boolean {
  return /^(?:[A-Za-z]:[/\\]|\\\\)/.test(path);
}

export function isAbsolutePath(path: string): boolean {
  return path.startsWith("/") || isWindowsPath(path);
}

function separatorOf(path: string): string {
  return path.includes("\\") ? "\\" : "/";
}

function withoutTrailingSeparators(path: string): string {
  let end = path.length;
  while (path[end - 1] === "/" || path[end - 1] === "\\") end -= 1;
  return path.slice(0, end);
}

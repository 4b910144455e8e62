/** Above 0 when the first version is the later. Only the leading numbers count: "v2.4-beta" reads as 2.4.0. */
export function compareVersions(left: string, right: string): number {
  const [leftMajor, leftMinor, leftPatch] = numbersOf(left);
  const [rightMajor, rightMinor, rightPatch] = numbersOf(right);
  return leftMajor - rightMajor || leftMinor - rightMinor || leftPatch - rightPatch;
}

/** The trimmed text when it begins as a version does; otherwise null. */
export function versionOrNull(value: unknown): string | null {
  return typeof value === 'string' && /^\s*v?\d/.test(value) ? value.trim() : null;
}

function numbersOf(version: string): [number, number, number] {
  const [, major = 0, minor = 0, patch = 0] = /^v?(\d+)(?:\.(\d+))?(?:\.(\d+))?/.exec(version.trim()) ?? [];
  return [Number(major), Number(minor), Number(patch)];
}

/** Reads what `probe.ts` has printed in a running app. */

import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { SECOND_MS } from '#shared/days';
import type { AppWindow } from '#testing/window/app';
import { ROOT, scriptIn } from '../../scripts/lib/bundle';

/** At rest, the core works for less than this share of the time. */
const RESTING_SHARE = 0.05;
const REST_LIMIT_MS = 90 * SECOND_MS;

/**
 * Builds the probe beside the app, and answers the environment in which the core loads it. The stand-in for the add-on of the
 * passkeys is built too: read from its source, it would hold up the core's start, as no real add-on does.
 */
export async function probeEnv(build: string): Promise<Record<string, string>> {
  const probe = await scriptIn(build, join(import.meta.dirname, 'probe.ts'));
  const addon = await scriptIn(build, join(ROOT, 'sandbox/addon/addon.ts'));
  return { NODE_OPTIONS: `--import ${JSON.stringify(probe)}`, TOLVIK_SOFTWARE_ADDON: addon };
}

interface Reading {
  value: number;
  /** Milliseconds since the core's process began. */
  at: number;
}

export function readings(app: AppWindow, what: 'pause' | 'work' | 'memory' | 'processor'): Reading[] {
  const lines = app.output().matchAll(new RegExp(`probe ${what} (\\d+) at (\\d+)\n`, 'g'));
  return [...lines].map(([, value, at]) => ({ value: Number(value), at: Number(at) }));
}

/** Of the pauses that began before `until`. */
export function longest(pauses: Reading[], until = Infinity): number {
  return Math.max(0, ...pauses.filter(({ value, at }) => at - value < until).map(({ value }) => value));
}

function hasRested(app: AppWindow, seconds: number): boolean {
  const used = readings(app, 'processor');
  const [first, last] = [used.at(-1 - seconds), used.at(-1)];
  return Boolean(first && last && last.value - first.value < RESTING_SHARE * (last.at - first.at));
}

/** Gives up after a while: a core that never rests is measured as it is. */
export async function untilRested(app: AppWindow, seconds: number): Promise<void> {
  const limit = performance.now() + REST_LIMIT_MS;
  do await pause(SECOND_MS);
  while (!hasRested(app, seconds) && performance.now() < limit);
}

export function memoryNow(app: AppWindow): number {
  const latest = readings(app, 'memory').at(-1);
  if (!latest) throw new Error('The probe has printed nothing.');
  return latest.value;
}

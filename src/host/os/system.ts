import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { networkInterfaces } from 'node:os';
import { type Cancel, every, now } from '#shared/clock';
import type { System } from '../host';
import type { Desktop } from './tools';

const MACHINE_ID = '/etc/machine-id';
const IDLE_READ_EVERY_MS = 5_000;
const TOOL_TIMEOUT_MS = 1_000;
const WAKE_CHECK_MS = 10_000;
/** A check that comes this late was held up by sleep, not by a busy event loop. */
const SLEEP_GAP_MS = 60_000;

const IDLE_TOOLS = {
  macos: { tool: 'ioreg', args: ['-c', 'IOHIDSystem', '-r', '-d1'], value: /"HIDIdleTime" = (\d+)/, perSecond: 1e9 },
  freedesktop: { tool: 'xprintidle', args: [], value: /^(\d+)/, perSecond: 1e3 },
} satisfies Record<Desktop, object>;

function readIdleSeconds(desktop: Desktop): number {
  const { tool, args, value, perSecond } = IDLE_TOOLS[desktop];
  const { stdout } = spawnSync(tool, args, { encoding: 'utf8', timeout: TOOL_TIMEOUT_MS });
  return Math.floor(Number(value.exec(stdout ?? '')?.[1] ?? 0) / perSecond);
}

/** The maker's on a Mac, and elsewhere that of the installed system. */
function readComputerId(desktop: Desktop): string | null {
  if (desktop === 'freedesktop') return existsSync(MACHINE_ID) ? readFileSync(MACHINE_ID, 'utf8').trim() : null;
  const args = ['-c', 'IOPlatformExpertDevice', '-r', '-d1'];
  const { stdout } = spawnSync('ioreg', args, { encoding: 'utf8', timeout: TOOL_TIMEOUT_MS });
  return /"IOPlatformUUID" = "([^"]+)"/.exec(stdout ?? '')?.[1] ?? null;
}

/** A proxy may lie on this computer, and then no outward interface is needed. */
function hasNetwork(): boolean {
  if (process.env.HTTPS_PROXY) return true;
  return Object.values(networkInterfaces()).some((addresses) =>
    addresses?.some(({ internal, address }) => !internal && !address.startsWith('fe80:')),
  );
}

export function createSystem(desktop: Desktop): System {
  let idle = { seconds: 0, readAt: 0 };
  return {
    computerId: () => readComputerId(desktop),
    isOnline: hasNetwork,
    idleSeconds() {
      if (now() - idle.readAt >= IDLE_READ_EVERY_MS) idle = { seconds: readIdleSeconds(desktop), readAt: now() };
      return idle.seconds;
    },
    // The prompt is open only to a signed native app.
    canPromptTouchId: () => false,
    promptTouchId: async () => false,
  };
}

/** Timers stand still while the computer sleeps and the wall clock does not, which shows a wake on any system. */
export function watchResume(onResume: () => void): Cancel {
  let checkedAt = now();
  return every(WAKE_CHECK_MS, () => {
    const gap = now() - checkedAt;
    checkedAt = now();
    if (gap > SLEEP_GAP_MS) onResume();
  });
}

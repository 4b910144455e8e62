/**
 * Loaded into the built core before its own code. It prints each pause of the event loop with the processor time that
 * went into it, and every second the memory and the processor time in use.
 */
import { writeSync } from 'node:fs';

const BEAT_MS = 10;
const SHORTEST_PAUSE_MS = 20;
const SAMPLE_EVERY_MS = 1000;

function print(what: string, value: number): void {
  writeSync(process.stdout.fd, `probe ${what} ${Math.round(value)} at ${Math.round(performance.now())}\n`);
}

// The programs that the core starts must not be watched too.
delete process.env.NODE_OPTIONS;

function processorMs(): number {
  const { user, system } = process.threadCpuUsage();
  return (user + system) / 1000;
}

let last: { at: number; worked: number } | null = null;
setInterval(() => {
  const beat = { at: performance.now(), worked: processorMs() };
  if (last && beat.at - last.at - BEAT_MS >= SHORTEST_PAUSE_MS) {
    print('pause', beat.at - last.at - BEAT_MS);
    print('work', beat.worked - last.worked);
  }
  last = beat;
}, BEAT_MS).unref();

setInterval(() => {
  print('memory', process.memoryUsage.rss());
  print('processor', processorMs());
}, SAMPLE_EVERY_MS).unref();

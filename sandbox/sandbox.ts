/** The world outside the machine, played on loopback. */
import { type Frame, type SandboxOptions, startFrame } from './frame/frame';
import type { StandIn } from './frame/stand-in';
import { createStandIns } from './stand-ins';

type StandIns = ReturnType<typeof createStandIns>;

/** The frame's controls, and each stand-in's handle under its name. */
export type Sandbox = Frame & { [Name in keyof StandIns]: StandIns[Name]['handle'] };

/** `extra` holds stand-ins that only one test needs. */
export async function startSandbox(
  options: SandboxOptions & { extra?: Record<string, StandIn<unknown>> } = {},
): Promise<Sandbox> {
  const { frame, standIns } = await startFrame(
    (context) => ({ ...options.extra, ...createStandIns(context) }),
    options,
  );
  const handles = Object.entries(standIns).map(([name, { handle }]) => [name, handle] as const);
  // Object.entries forgets which handle belongs to which name.
  return { ...Object.fromEntries(handles), ...frame } as Sandbox;
}

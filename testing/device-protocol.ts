import type { Activity } from './timers';

/** The one argument of a device's process, as JSON. */
export interface DeviceSetup {
  folder: string;
  time: number;
  jobs: boolean;
}

/** An offline computer knows that it has no network. One that is cut off finds out by its failing requests. */
export type Connection = 'online' | 'offline' | 'cut off';

/** What a test asks of a device's process. Each is answered with the process's activity. */
export type DeviceCommand =
  | { kind: 'activity' }
  | { kind: 'move'; time: number }
  | { kind: 'pick-files'; paths: string[] }
  | { kind: 'connect'; connection: Connection };

export type ToDevice = { kind: 'bridge'; text: string } | { kind: 'command'; id: number; command: DeviceCommand };

export type FromDevice =
  | { kind: 'ready'; greeting: string; userData: string }
  | { kind: 'bridge'; text: string }
  | { kind: 'done'; id: number; activity: Activity };

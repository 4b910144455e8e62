/** What the door has learnt about the vendor's models. It lives in memory and is saved whole at every change. */
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { jsonSetting } from '#core/store/settings';
import { isRecent } from '#shared/clock';
import { errorText } from '#shared/errors';
import { recordOrNull } from '#shared/values';
import type { AiTask } from './catalogue';

interface NetworkLists {
  tasks: Partial<Record<AiTask, string[]>>;
  version: number | null;
  updatedAt: string | null;
  updatedBy: string | null;
  receivedAt: string;
}

export interface ModelSwitch {
  task: AiTask;
  from: string;
  to: string;
  why: string;
  at: string;
}

interface ModelDoorState {
  network: NetworkLists | null;
  /** When each model last refused each parameter. */
  refused: Record<string, Record<string, string>>;
  /** When each model was last found gone. */
  gone: Record<string, string>;
  /** The vendor's list for the credential in use. */
  available: { ids: string[]; checkedAt: string | null; ok: boolean; error: string | null };
  served: Partial<Record<AiTask, { model: string; at: string }>>;
  /** Newest first. */
  switches: ModelSwitch[];
}

const doorSetting = () => jsonSetting<Partial<ModelDoorState>>('ai_door', recordOrNull);

function load(): ModelDoorState {
  const blank: ModelDoorState = {
    network: null,
    refused: {},
    gone: {},
    available: { ids: [], checkedAt: null, ok: false, error: null },
    served: {},
    switches: [],
  };
  try {
    return { ...blank, ...doorSetting().get() };
  } catch {
    // Everything here can be learnt again.
    return blank;
  }
}

export const doorState: () => Readonly<ModelDoorState> = perRun(load);

/** A failure to save must not fail a call that has been paid for; the memory stays right. */
export function updateDoor(change: Partial<ModelDoorState>): void {
  Object.assign(doorState(), change);
  try {
    doorSetting().set(doorState());
  } catch (error) {
    log.debug(`[ai] the models' state was not saved — ${errorText(error, 120)}`);
  }
}

export function isWithin(ms: number, at: string | null | undefined): boolean {
  return !!at && isRecent(Date.parse(at), ms);
}

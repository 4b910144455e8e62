/**
 * What this Mac knows of one of the service's pilot lists. A list is not published: a company's place shows in how the
 * service answers, and that answer is kept, so that the feature also opens without a connection.
 */
import { emit } from '#bridge/events';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { primaryOf } from '#core/store/companies';
import { companyUidOf } from '#core/store/managed-clients';
import { bestEffort, jsonSetting } from '#core/store/settings';
import { SingleFlights } from '#shared/async';
import { now } from '#shared/clock';
import { HOUR_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { record } from '#shared/values';

const ON_TTL_MS = 6 * HOUR_MS;
const OFF_TTL_MS = HOUR_MS;

interface PilotAnswer {
  on: boolean;
  /** When it was heard. */
  at: number;
}

function uidKey(mcId: number): string | null {
  return companyUidOf(primaryOf(mcId));
}

function load(setting: string): Map<string, PilotAnswer> {
  const list = new Map<string, PilotAnswer>();
  for (const [uid, kept] of Object.entries(record(bestEffort(jsonSetting<unknown>(setting)).get()))) {
    const { on, at } = record(kept);
    if (typeof on === 'boolean' && typeof at === 'number') list.set(uid.toLowerCase(), { on, at });
  }
  return list;
}

/** `tag` and `feature` are for the log. */
export function pilotList({ setting, tag, feature }: { setting: string; tag: string; feature: string }) {
  const answers = perRun(() => load(setting));
  const asking = perRun(() => new SingleFlights<string, boolean | null>());

  function answerOf(mcId: number): PilotAnswer | null {
    return answers().get(uidKey(mcId) ?? '') ?? null;
  }

  function isStale(mcId: number, at = now()): boolean {
    const answer = answerOf(mcId);
    return !answer || at - answer.at > (answer.on ? ON_TTL_MS : OFF_TTL_MS);
  }

  function remember(mcId: number, on: boolean, at = now()): void {
    const uid = uidKey(mcId);
    if (!uid) return;
    const before = answers().get(uid)?.on;
    answers().set(uid, { on, at });
    if (on !== before) {
      log.info(`${tag} ${feature} ${on ? 'on' : 'off'} for ${uid.slice(0, 8)}… (the network service's pilot list)`);
    }
    try {
      jsonSetting<unknown>(setting).set(Object.fromEntries(answers()));
    } catch (error) {
      log.info(`${tag} pilot list not kept: ${errorText(error, 120)}`);
    }
    // A company's tabs follow its seat, which was answered without waiting for this.
    if (on !== (before ?? false)) emit('seatsChanged');
  }

  /** One question for a company at a time: whoever asks meanwhile shares its answer. */
  async function ask(mcId: number, question: () => Promise<boolean | null>): Promise<boolean | null> {
    const uid = uidKey(mcId);
    return uid ? asking().run(uid, question) : null;
  }

  return { answerOf, isStale, remember, ask };
}

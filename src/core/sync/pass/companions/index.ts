/** The jobs that run beside the sync log, for what it does not carry. */
import { attempt, backgroundAfter, backgroundEvery } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { linkCrewWhenDue } from '#core/payroll/crew/pull';
import { companiesOnThisMac } from '#core/sharing/context';
import { primaryIds, tagOf } from '#core/sharing/pass/companies';
import { keysForAll } from '#core/sharing/pass/company-keys';
import { collapseSingletons, relabelMemberships } from '#core/sharing/records/local/repairs';
import { steadyNow } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { importsAtLaunch, offerStoredWork } from '../../consumers/imports';
import { markKeyringDirty } from '../../older-road/keyring';
import { retryDownloads, startDownloader } from '../../vault/downloads';
import { BOOT_DELAY_MS, DAILY_MS, SAFETY_TICK_MS } from '../timing';
import { AREAS_TICK_MS, areasSoon } from './areas';
import { readersLastAt, readersSoon, writesReaders } from './readers';
import { drainAccessEvents } from './register';

/**
 * Held per run: `started` makes the start happen once, and `areasTicks` counts ticks so that
 * areasTick can tell when a full send is due.
 */
const state = perRun(() => ({ started: false, areasTicks: 0 }));

/**
 * With `dirty` false the areas are only asked to look; with true they are treated as changed.
 */
function askAllAreas(delayMs: number, dirty: boolean): void {
  for (const primaryId of primaryIds()) areasSoon(primaryId, delayMs, dirty);
}

/**
 * The repairs come before the imports, so the imports are picked up against account records
 * already relabelled and collapsed.
 */
async function companionsAtLaunch(): Promise<void> {
  await attempt('[netsync] repairing the account records', () => {
    relabelMemberships();
    collapseSingletons();
  });
  await attempt('[netsync] picking up the filed imports', () => importsAtLaunch(companiesOnThisMac()));
}

/** A certificate from someone whom payroll did not know yet was passed over. */
async function linkCrew(primaryId: number): Promise<void> {
  // Work that was passed over is offered again only when at least one person was newly linked.
  if ((await linkCrewWhenDue(primaryId)) > 0) offerStoredWork(primaryId);
}

/** The log does not tell when someone who was invited has signed in. */
async function linkCrews(): Promise<void> {
  for (const primaryId of primaryIds()) await attempt('[crew] linking people', () => linkCrew(primaryId));
}

/**
 * Companies whose readers' copy this Mac does not write only get a log line. The areas and the
 * crew links wait until the repairs and imports are through.
 */
async function firstRound(): Promise<void> {
  for (const primaryId of primaryIds()) {
    if (writesReaders(primaryId)) {
      readersSoon(primaryId, SECOND_MS);
    } else {
      log.info(
        `${tagOf(primaryId)} the readers’ copy is written by another Mac (or this person does not hold the bank)`,
      );
    }
  }
  await companionsAtLaunch();
  askAllAreas(2 * SECOND_MS, false);
  await linkCrews();
}

/** Now and then the tables are sent unasked, in case a change was never marked. */
function areasTick(): void {
  state().areasTicks += 1;
  // The ratio of the two ticks says which one sends unasked: with an areas tick of 5 minutes it
  // would be 30 / 5 = 6, so the sixth, twelfth and so on. An areas tick above twice the safety
  // tick would round to 0, and the remainder would then never equal 0.
  askAllAreas(SECOND_MS, state().areasTicks % Math.round(SAFETY_TICK_MS / AREAS_TICK_MS) === 0);
}

function safetyTick(): void {
  markKeyringDirty('tick');
  for (const primaryId of primaryIds()) {
    // A company with no copy in this run has a last time of minus infinity, so it counts as
    // overdue at the first tick.
    if (steadyNow() - readersLastAt(primaryId) > DAILY_MS) readersSoon(primaryId, 5 * SECOND_MS);
  }
}

export function startLogCompanions(): void {
  if (state().started) return;
  // Set before anything is scheduled, so a second call cannot set up the timers twice.
  state().started = true;
  log.info(
    '[netsync] the log engine carries the sync — the older pass is off ' +
      '(history once from the vault, the readers’ copy from the Mac that writes the view)',
  );
  markKeyringDirty('boot', BOOT_DELAY_MS);
  backgroundAfter(BOOT_DELAY_MS, '[vault] starting the downloader', startDownloader);
  backgroundAfter(BOOT_DELAY_MS, '[netsync] the first round', firstRound);
  backgroundEvery(AREAS_TICK_MS, '[netsync] the tables’ tick', areasTick);
  backgroundEvery(AREAS_TICK_MS, '[crew] linking people', linkCrews);
  backgroundEvery(SAFETY_TICK_MS, '[netsync] the safety tick', safetyTick);
}

export async function companionsAfterSignIn(): Promise<void> {
  keysForAll({ force: true });
  retryDownloads();
  askAllAreas(2 * SECOND_MS, false);
  // The person before may not have been allowed to take it in.
  for (const primaryId of primaryIds()) offerStoredWork(primaryId);
  // A failure here is logged inside the call and comes back as false, which is not looked at.
  await drainAccessEvents();
}

/** One seed from start to rest. */
import { nowIso } from '#shared/clock';
import { HOUR_MS, MINUTE_MS, SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { ACTIONS } from './actions';
import { NO_BANK, readBank } from './banks';
import { problemsAtRest, problemsOfLateMac, problemsOnScreen } from './checks';
import { FAULTS, Traps } from './faults';
import { NotConnected } from './mac';
import { joinLate, type Office, openOffice } from './office';
import { BANK_NAMES, planOf, type Step } from './plan';
import { giveOwnRole, isForRole, sendAgain } from './roles';

/** Long enough for every device to have looked at the vault twice. */
const QUIET_MS = 12 * MINUTE_MS;
/** Longer than the longest wait after failures. */
const LONGEST_REST_MS = 2 * HOUR_MS;

export interface Outcome {
  problems: string[];
  /** Each step with what came of it, and each trap as it was met. */
  story: string[];
  /** The devices' folders, which last until the test ends. */
  folders: Record<string, string>;
}

type Tell = (line: string) => void;

async function play(office: Office, traps: Traps, step: Step, tell: Tell): Promise<void> {
  const mac = office.macs[step.mac];
  if (!mac.isUp) tell(`${mac.name} starts again`);
  await mac.wake();
  traps.actor = mac;
  if (step.trap) traps.lay(mac, step.trap);
  const happened = await { ...ACTIONS, ...FAULTS }[step.does](office, mac, step).catch((error) => {
    if (!mac.isUp) return 'killed on the way';
    if (error instanceof NotConnected) return NO_BANK;
    if (isForRole(office, error)) return errorText(error);
    throw error;
  });
  traps.actor = null;
  tell(`#${step.number} ${mac.name}: ${step.does}${happened && ` — ${happened}`}`);
  await office.clock.advance(step.pauseSeconds * SECOND_MS);
}

/** Skips most of two minutes, as a sleeping computer does, and lets what is then due run its course. */
async function passTime({ clock }: Office): Promise<void> {
  await clock.jump(110 * SECOND_MS);
  await clock.advance(10 * SECOND_MS);
}

/**
 * The faults end, and one person looks at the banks. After that nobody asks for a sync: the devices must get there by
 * their own timers, and stay there.
 */
async function comeToRest(office: Office, folders: Outcome['folders'], tell: Tell): Promise<string[]> {
  const { clock, macs } = office;
  await clock.settle();
  for (const mac of Object.values(macs)) {
    await mac.device.setConnection('online');
    await mac.wake();
    giveOwnRole(office, mac);
  }
  await passTime(office);
  await passTime(office);
  for (const mac of Object.values(macs)) {
    const sent = await sendAgain(office, mac);
    if (sent > 0) tell(`${mac.name} sends ${sent} changes again`);
  }
  for (const bank of BANK_NAMES) {
    const read = await readBank(office, macs.A, bank);
    if (read === NO_BANK) throw new Error(`A could not read ${bank} although the faults had ended.`);
    tell(`A reads the bank — ${read}`);
  }

  const limit = clock.now() + LONGEST_REST_MS;
  let wrongAt = clock.now();
  while (clock.now() - wrongAt < QUIET_MS) {
    await passTime(office);
    const problems = problemsAtRest(office);
    if (problems.length === 0) continue;
    if (clock.now() > limit) return problems;
    wrongAt = clock.now();
  }
  const onScreen = await problemsOnScreen(office);
  const late = await joinLate(office);
  folders.late = late.device.userData;
  await clock.advance(QUIET_MS);
  return [...onScreen, ...(await problemsOfLateMac(office, late))];
}

export async function simulate(seed: number): Promise<Outcome> {
  const story: string[] = [];
  const tell: Tell = (line) => void story.push(`${nowIso().slice(11, 19)} ${line}`);
  const office = await openOffice();
  const folders: Outcome['folders'] = {};
  for (const { name, device } of Object.values(office.macs)) folders[name] = device.userData;
  const traps = new Traps(office, tell);
  try {
    for (const step of planOf(seed)) await play(office, traps, step, tell);
    traps.clear();
    tell('the faults end');
    const problems = await comeToRest(office, folders, tell);
    tell('at rest');
    return { problems, story, folders };
  } catch (error) {
    return { problems: [`The run broke off: ${errorText(error)}`], story, folders };
  }
}

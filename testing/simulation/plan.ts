/** From a seed to its steps. A plan is plain data, and is made before anything runs. */
import { range, sumBy } from '#shared/collections';
import { Random } from './random';

export const MAC_NAMES = ['A', 'B', 'C'] as const;
export type MacName = (typeof MAC_NAMES)[number];

/** The people there may order and change the company's card, which A's may not. */
const MANAGERS_MACS = ['B', 'C'] as const;

export const BANK_NAMES = ['portal', 'wise'] as const;
export type BankName = (typeof BANK_NAMES)[number];

const STEPS = 70;

/** Mostly shorter than the log needs to carry a change, so that changes meet; now and then long enough for the vault. */
const PAUSES_SECONDS = [0, 0, 0, 0, 1, 2, 2, 5, 20, 20, 60, 200];

/** By subject, each with how often it is done. */
const ACTIONS = {
  notes: [
    ['add a note', 2],
    ['edit a note', 3],
    ['delete a note', 1],
  ],
  categories: [
    ['choose a category', 7],
    ['clear a category', 2],
  ],
  links: [
    ['add a document', 2],
    ['link a document', 6],
  ],
  unlinking: [['unlink a document', 1]],
  budget: [['change a budget line', 5]],
  card: [
    ['change the company card', 4],
    ['add an address', 1],
  ],
  assets: [
    ['change an asset', 6],
    ['use a form', 6],
  ],
  orders: [
    ['draft an order', 2],
    ['change an order', 2],
    ['submit an order', 3],
    ['receive an order', 4],
    ['have the supplier change an order', 2],
    ['approve an order again', 2],
  ],
  cash: [
    ['spend cash', 3],
    ['strike out a cash entry', 1],
  ],
  payments: [
    ['pay', 4],
    ['ask the owner', 2],
    ['have the owner decide', 2],
    ['have the owner pay in Wise', 1],
    ['resume a payment', 4],
    ['cancel a payment', 2],
    ['cancel while a colleague sends', 2],
    ['have the bank return a payment', 2],
    ['read the bank', 1],
  ],
  pay: [
    ['add a bonus', 5],
    ['correct a bonus', 6],
    ['approve the pay', 1],
    ['sync the company', 2],
  ],
  debts: [
    ['pay from To Pay', 3],
    ['pay a bill in parts', 2],
    ['pay a salary', 2],
    ['resume a payment', 2],
    ['cancel a payment', 1],
    ['have the bank return a payment', 1],
  ],
  roles: [
    ['get another role', 5],
    ['get the own role back', 5],
  ],
} as const;

/** A seed dwells on some subjects and leaves others out. An even mix would seldom press hard on any. */
const EMPHASES = [0, 0, 1, 1, 4];

const FAULTS = [
  ['disturb', 10],
  ['go offline', 1],
  ['be cut off', 2],
  ['come online', 4],
  ['be killed', 1],
  ['lose its power', 2],
  ['be backed up', 1],
  ['be restored from its backup', 1],
] as const;

const MISHAPS = [
  'request lost',
  'request late',
  'request repeated',
  'answer lost',
  'answer late',
  'answer repeated',
  'killed before the answer',
  'power lost before the answer',
] as const;

const NETWORK_ROUTES = ['push', 'push', 'push', 'pull', 'pull', 'heads', 'vault', 'vault commit', 'lease'] as const;
const BANK_ROUTES = {
  portal: ['create transfer', 'ask code', 'confirm code', 'authorise'],
  wise: ['create in Wise', 'fund', 'fund'],
} as const;
const SERVICE_ROUTES = ['card', 'order', 'cash', 'bill'] as const;

export type ActionName = (typeof ACTIONS)[keyof typeof ACTIONS][number][0];
export type FaultName = (typeof FAULTS)[number][0];
export type Mishap = (typeof MISHAPS)[number];
export type Route =
  (typeof NETWORK_ROUTES)[number] | (typeof BANK_ROUTES)[BankName][number] | (typeof SERVICE_ROUTES)[number];

/** What befalls a device's next request on a route. */
export interface Trap {
  route: Route;
  mishap: Mishap;
  /** How late, where it is late. The longest outlasts every time limit of the app. */
  seconds: number;
}

export interface Step {
  number: number;
  mac: MacName;
  does: ActionName | FaultName;
  /** Where it begins a payment, or which bank it reads. */
  bank: BankName;
  /** Which of the things at hand it takes: the first for the subject, the second for what goes with it. */
  picks: [number, number];
  /** Laid before the step. */
  trap: Trap | null;
  /** How much time passes after it. */
  pauseSeconds: number;
}

/** The requests on which a step itself depends. */
function ownRoutes(does: Step['does'], bank: BankName): readonly Route[] {
  switch (does) {
    case 'pay':
    case 'resume a payment':
    case 'pay a salary':
    case 'pay a bill in parts':
      return BANK_ROUTES[bank];
    case 'pay from To Pay':
      return ['bill', ...BANK_ROUTES[bank]];
    case 'change the company card':
    case 'add an address':
      return ['card'];
    case 'submit an order':
    case 'receive an order':
    case 'have the supplier change an order':
    case 'approve an order again':
      return ['order'];
    case 'spend cash':
    case 'strike out a cash entry':
      return ['cash'];
    default:
      return [];
  }
}

function trapOf(random: Random, does: Step['does'], bank: BankName): Trap | null {
  const own = ownRoutes(does, bank);
  if (does !== 'disturb' && (own.length === 0 || random.oneIn(4))) return null;
  // They are asked too seldom for one of their answers to come again within a step.
  const mishap = random.of(MISHAPS.filter((each) => own.length === 0 || each !== 'answer repeated'));
  return { route: random.of<Route>(own.length > 0 ? own : NETWORK_ROUTES), mishap, seconds: random.of([3, 18, 150]) };
}

function mixOf(random: Random): (readonly [Step['does'], number])[] {
  const actions = Object.values(ACTIONS).flatMap((subject) => {
    const emphasis = random.of(EMPHASES);
    return subject.map(([name, weight]) => [name, weight * emphasis] as const);
  });
  // About a third of the steps are faults, whatever the emphases.
  const share = Math.max(1, Math.round(sumBy(actions, ([, weight]) => weight) / 35));
  return [...actions, ...FAULTS.map(([name, weight]) => [name, weight * share] as const)];
}

function macFor(random: Random, does: Step['does']): MacName {
  const isForManagers = [...ACTIONS.card, ...ACTIONS.assets, ...ACTIONS.orders].some(([name]) => name === does);
  return random.of<MacName>(isForManagers ? MANAGERS_MACS : MAC_NAMES);
}

export function planOf(seed: number): Step[] {
  const random = new Random(seed);
  const mix = mixOf(random);
  return range(STEPS).map((index) => {
    const does = random.weighted(mix);
    const bank = random.of(BANK_NAMES);
    return {
      number: index + 1,
      mac: macFor(random, does),
      does,
      bank,
      picks: [random.below(60), random.below(60)],
      trap: trapOf(random, does, bank),
      pauseSeconds: random.of(PAUSES_SECONDS),
    };
  });
}

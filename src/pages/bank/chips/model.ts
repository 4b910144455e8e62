/** What the chip of each of a company's banks says, and what can be done from it. */
import type { Balances } from '#shared/balances';
import { bankSpec } from '#shared/bank-kinds';
import { bankLineName } from '#shared/company-groups';
import { isKeyOf } from '#shared/values';

type ConnectionState = 'connected' | 'signin' | 'setup' | 'disconnected';

export interface BankConnection {
  mcId: number;
  kind: string;
  label: string;
  primary: boolean;
  state: ConnectionState;
  totals: Balances;
  ledgerAt: string | null;
  /** "held-elsewhere" when another Mac holds the bank. */
  lease: string | null;
  /** An unfinished set-up that may be dropped. */
  droppable: boolean;
  /** The standing of the check that the account's holder is this company. */
  ownership: string | null;
  savedLogin: 'active' | 'reenter' | null;
}

interface StandingWords {
  text: string;
  tone: 'warn' | 'bad';
}

export interface BankChip extends Pick<BankConnection, 'mcId' | 'kind' | 'primary' | 'state' | 'totals'> {
  name: string;
  dot: 'ok' | 'warn' | 'off';
  stateWord: string;
  elsewhere: boolean;
  viewOnly: boolean;
  lit: boolean;
  ownershipTag: StandingWords | null;
  codeLogin: boolean;
}

export type ChipAction =
  | 'refresh'
  | 'authorise'
  | 'connect'
  | 'signin-code'
  | 'signin'
  | 'statement'
  | 'edit'
  | 'forget-login'
  | 'disconnect'
  | 'remove';

interface Rights {
  /** The person may act on the bank. */
  mayHold: boolean;
  /** The owner's view-only edition. */
  readOnly: boolean;
}

const STATE_WORD = {
  connected: 'Connected',
  setup: 'Not connected',
  disconnected: 'Disconnected',
};

const STATE_DOT = { connected: 'ok', signin: 'warn', setup: 'off', disconnected: 'off' } as const;

const STANDING_WORDS = {
  mismatch: { text: 'Holder does not match', tone: 'bad' },
  review: { text: 'Holder under review', tone: 'warn' },
  unchecked: { text: 'Holder not checked yet', tone: 'warn' },
} as const;

/** Only a standing that needs someone's attention has words. */
export function standingWords(standing: string | null): StandingWords | null {
  return isKeyOf(standing, STANDING_WORDS) ? STANDING_WORDS[standing] : null;
}

/** Only who may sign in is told to. */
function signInWords(holds: boolean, codeLogin: boolean): string {
  if (!holds) return 'Not live';
  return codeLogin ? 'Not live — sign in with a code' : 'Not live — sign in again';
}

/** `lit` is the bank record that is shown alone. */
export function bankChips(
  connections: readonly BankConnection[],
  options: Rights & { lit: number | null },
): BankChip[] {
  const holds = options.mayHold && !options.readOnly;
  return connections.map((connection) => {
    const { mcId, kind, primary, state, totals } = connection;
    const name = bankLineName(kind);
    const sharesName = connections.some((other) => other !== connection && bankLineName(other.kind) === name);
    const codeLogin = holds && connection.savedLogin === 'active';
    return {
      mcId,
      kind,
      primary,
      state,
      totals,
      name: sharesName ? connection.label : name,
      dot: STATE_DOT[state],
      stateWord: state === 'signin' ? signInWords(holds, codeLogin) : STATE_WORD[state],
      elsewhere: connection.lease === 'held-elsewhere',
      viewOnly: !holds,
      lit: mcId === options.lit,
      ownershipTag: holds && state !== 'setup' ? standingWords(connection.ownership) : null,
      codeLogin,
    };
  });
}

/** The actions of a chip's menu, in order. */
export function chipActions(connection: BankConnection, options: Rights & { canEdit: boolean }): ChipAction[] {
  const { mayHold, readOnly, canEdit } = options;
  if (readOnly) return [];
  const { kind, state, savedLogin, droppable } = connection;
  const actions: (ChipAction | false)[] = [
    mayHold && firstAction(connection),
    'statement',
    canEdit && 'edit',
    mayHold && !isApiBank(kind) && Boolean(savedLogin) && 'forget-login',
    mayHold && (state === 'connected' || state === 'signin') && 'disconnect',
    mayHold && kind === 'revolut' && state === 'setup' && droppable && 'remove',
  ];
  return actions.filter((action) => action !== false);
}

function firstAction({ kind, state, savedLogin }: BankConnection): ChipAction {
  if (state === 'connected') return 'refresh';
  if (isApiBank(kind)) return state === 'signin' ? 'authorise' : 'connect';
  return savedLogin === 'active' ? 'signin-code' : 'signin';
}

function isApiBank(kind: string): boolean {
  return bankSpec(kind)?.family === 'api';
}

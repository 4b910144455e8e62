/** What the connector sheet shows for a status. */
import type { ConnectorFacts } from '#core/bank/operations/connections';
import type { BankCapabilities, ConnectorStatus } from '#core/bank/records';
import { bankSpec } from '#shared/bank-kinds';

export const RELAY_WHERE =
  'Add this address in Revolut Business → Settings → APIs → Business API → your certificate → Production IP whitelist.';

/**
 * The keys double as the modes of StatusView, so a new mode needs its label here.
 */
export const PRIMARY_LABELS = { ask: 'Ask Tolvik', connect: 'Connect', authorise: 'Authorise', done: 'Done' };

/** Authorising and choosing a profile answer the bare status. */
export type ShownStatus = ConnectorStatus & Partial<ConnectorFacts>;

/**
 * The facts about a bank that the sheet needs throughout, worked out once from its capabilities.
 */
export interface ConnectorBank {
  name: string;
  isRevolut: boolean;
  /** The person approves the connection in a window of the bank's. */
  byConsent: boolean;
}

/**
 * All that #paint takes from a status. `setUpBy` is null when Tolvik does not hold the keys, and
 * the line then has no such chip.
 */
export interface StatusView {
  subtitle: string;
  mode: keyof typeof PRIMARY_LABELS;
  isChecking: boolean;
  setUpBy: string | null;
  offersAuthoriseAgain: boolean;
  offersForget: boolean;
}

/**
 * The shared bank table goes first. `label` and `auth` count only for a kind that the table does
 * not know.
 */
export function connectorBank({ kind, label, auth }: Pick<BankCapabilities, 'kind' | 'label' | 'auth'>): ConnectorBank {
  const spec = bankSpec(kind);
  return {
    name: spec?.name ?? label,
    isRevolut: kind === 'revolut',
    byConsent: spec ? spec.setup === 'oauth-consent' : auth === 'oauth',
  };
}

/**
 * The first test that applies wins, so their order is part of the rule. Only a Revolut bank whose
 * keys are missing, or were typed by the person and not yet authorised, gets past all of them.
 */
export function connectSheetShows(
  isRevolut: boolean,
  status: ShownStatus | null,
  isGuideOpen: boolean,
): 'sheet' | 'guide' | 'checking' {
  if (!isRevolut || !status || status.disconnected) return 'sheet';
  // Access that has ended, or that another Mac took over, is given again with the same keys.
  if (status.connected || status.needsAuthorise || status.authorisedAt) return 'sheet';
  // Keys that Tolvik set up alone leave nothing to type. With setupByYou as well, the person is
  // still on the way through the guide and returns to it.
  if (status.setupByTolvik && !status.setupByYou) return 'sheet';
  // A check in progress holds the guide back, but does not close one that is open: with checking
  // true, a closed guide gives 'checking' and an open one 'guide'.
  return status.checking && !isGuideOpen ? 'checking' : 'guide';
}

/**
 * Three cases in order: disconnected on this Mac, not configured, configured. Null falls into the
 * second and is worded as keys that have not arrived.
 */
export function statusView(status: ShownStatus | null, bank: ConnectorBank): StatusView {
  // Tested before `configured`, so a disconnected bank offers to connect again whatever else its
  // status says.
  if (status?.disconnected) {
    const subtitle = `${bank.name} was disconnected on this Mac. Connecting it again fetches the keys that Tolvik keeps for your company.`;
    return {
      subtitle,
      mode: 'connect',
      isChecking: false,
      setUpBy: null,
      offersAuthoriseAgain: false,
      offersForget: false,
    };
  }
  if (!status?.configured) {
    // A missing value counts as not checking, so a null status does not show a spinner that
    // nothing would end.
    const isChecking = status?.checking === true;
    const subtitle = isChecking
      ? `Checking whether Tolvik has already set ${bank.name} up for your company…`
      : `Tolvik sets ${bank.name} up for your company, and its keys arrive on this Mac with your sign-in — nothing to type here. Not here yet? Ask Tolvik.`;
    return { subtitle, mode: 'ask', isChecking, setUpBy: null, offersAuthoriseAgain: false, offersForget: false };
  }
  const setUpBy = status.setupByYou ? 'set up by you' : 'set up by Tolvik';
  // A consent bank that is not connected is authorised with the main button; once connected, the
  // same step moves to the link, so the two are not offered together. A token bank has no such
  // step and shows 'Done' even when it is not connected.
  return {
    subtitle: keysWords(status, bank),
    mode: bank.byConsent && !status.connected ? 'authorise' : 'done',
    isChecking: false,
    setUpBy: status.setupByTolvik ? setUpBy : null,
    offersAuthoriseAgain: bank.byConsent && status.connected,
    offersForget: !status.setupByTolvik,
  };
}

/**
 * setupByTolvik is tested first, so without it setupByYou has no say. Only for keys that Tolvik
 * set up alone does it matter whether the bank still wants a consent.
 */
function keysWords({ setupByTolvik, setupByYou }: ShownStatus, { name, byConsent }: ConnectorBank): string {
  if (!setupByTolvik) {
    return `${name} was set up on this Mac before Tolvik set banks up. It keeps working — ask Tolvik to take the keys over.`;
  }
  if (setupByYou) return 'Set up by you. Tolvik keeps the keys, so every Mac of the company has them.';
  return byConsent
    ? `Set up by Tolvik. Authorise once in ${name} and it is ready on every Mac of the company.`
    : 'Set up by Tolvik — nothing to type.';
}

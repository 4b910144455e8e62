/** What goes wrong: with a device, and with single requests on their way. */
import type { Passage, SeenRequest } from '#sandbox/frame/traffic';
import { sleep } from '#shared/clock';
import { unique } from '#shared/collections';
import { SECOND_MS } from '#shared/days';
import type { Connection } from '#testing/device-protocol';
import { factsOf } from './facts';
import type { Mac } from './mac';
import type { Action, Office } from './office';
import type { FaultName, Mishap, Route, Trap } from './plan';

function connect(connection: Connection): Action {
  return (_office, mac) => mac.device.setConnection(connection).then(() => '');
}

/** Changes that the service has not taken, and documents whose files have not gone up. */
const UNSHARED = `
  SELECT 1 FROM entries_outbox WHERE status = 'queued'
  UNION ALL SELECT 1 FROM parsed_invoices WHERE file_hash NOT IN (SELECT sha256 FROM sync_blobs WHERE uploaded_at NOTNULL)`;

/** What is changed by edits of the company card that the service has not confirmed. The card is shown without them. */
export const UNSENT_ON_CARD = `
  SELECT iif(value ->> 'kind' = 'set', 'card ' || substr(value ->> 'path', length('contact.') + 1),
             'address ' || (value ->> '$.fields.address')) || ': ' || value
  FROM company_card_edits, json_each(ops)`;

/** Pay travels by the vault alone, which is minutes behind. */
const UNSHARED_PAY = `
  SELECT 'pay item ' || label || ' amount' FROM payroll_pay_items
  LEFT JOIN vault_shadow ON tbl = 'payroll_pay_items' AND rkey = vault_uid WHERE amount IS NOT state ->> 'amount'
  UNION ALL SELECT 'pay item ' || label || ' notes' FROM payroll_pay_items
  LEFT JOIN vault_shadow ON tbl = 'payroll_pay_items' AND rkey = vault_uid WHERE notes IS NOT state ->> 'notes'
  UNION ALL SELECT 'approved pay ' || period FROM payroll_runs
  LEFT JOIN vault_shadow ON tbl = 'payroll_runs' AND rkey = period WHERE status IS NOT state ->> 'status'`;

/** The person's changes that gave way, and what stands in their place. No other device knows of them. */
export const TOLD = 'SELECT wished FROM lost_changes';
export const TOLD_TO_STAND = 'SELECT stands FROM lost_changes';

/** Only what nobody else had heard of may be missing afterwards. */
async function loseUnshared({ model }: Office, mac: Mac, harm: () => Promise<void>): Promise<string> {
  const before = factsOf(mac);
  const hadUnshared = mac.column(UNSHARED).length > 0;
  const unsent = mac.column(UNSENT_ON_CARD);
  const unsharedPay = mac.column(UNSHARED_PAY);
  const told = mac.column(TOLD).join();
  await harm();
  const stillUnsent = mac.column(UNSENT_ON_CARD);
  // A backup may still hold the edit that this one had taken the place of.
  for (const edit of unsent) if (!stillUnsent.includes(edit)) model.lost(edit.split(': ', 1).join(), mac.name);
  const after = factsOf(mac);
  const gone = unique([...before.keys(), ...after.keys()]).filter((name) => before.get(name) !== after.get(name));
  for (const name of gone) if (hadUnshared || unsharedPay.includes(name)) model.lost(name, mac.name);
  const stillTold = mac.column(TOLD).join();
  const isUntold = (value: string) => told.includes(value) && !stillTold.includes(value);
  model.forgotten(mac.name, (name, value) => isUntold(value) || (gone.includes(name) && after.get(name) !== value));
  const queued = mac.column("SELECT body FROM entries_outbox WHERE status = 'queued'").join();
  model.sentAnew(mac.name, (value) => queued.includes(value));
  return gone.length > 0 ? `without ${gone.join(', ')}${hadUnshared ? '' : ', which the others have'}` : '';
}

export const FAULTS: Record<FaultName, Action> = {
  // The step's trap is all there is to it.
  disturb: async () => '',
  'go offline': connect('offline'),
  'be cut off': connect('cut off'),
  'come online': connect('online'),
  'be killed': (_office, mac) => mac.kill().then(() => ''),
  'lose its power': (office, mac) => loseUnshared(office, mac, () => mac.losePower()),
  'be backed up': (_office, mac) => mac.backUp().then(() => ''),
  'be restored from its backup': (office, mac) => loseUnshared(office, mac, () => mac.restoreBackup()),
};

const ROUTES: Record<Route, RegExp> = {
  push: /^POST .*\/entries$/,
  pull: /^GET .*\/changes$/,
  heads: /^GET .*\/heads$/,
  vault: /\/vault\//,
  'vault commit': /^POST .*\/vault\/versions$/,
  lease: /^POST .*\/bank-lease$/,
  cash: /^POST .*\/cash\/.*\/(moves|void)$/,
  card: /^PATCH .*\/company-card$/,
  order: /^POST .*\/prov\/orders\/.*\/(submit|receive|supplier-reply|approve)$/,
  bill: /^POST .*\/bills\/.*\/pay$/,
  'create transfer': /^POST .*\/transfer\/outgoing$/,
  'ask code': /\/request-challenge$/,
  'confirm code': /\/2fa\/action\/.*\/confirm$/,
  authorise: /^PATCH .*\/authorize$/,
  'create in Wise': /^POST \/v1\/transfers$/,
  fund: /^POST .*\/transfers\/\d+\/payments signed$/,
};

/** Wise acts only on the request that answers its challenge, not on the first. */
function lineOf({ method, path, headers }: SeenRequest): string {
  return `${method} ${path}${headers['x-2fa-approval'] ? ' signed' : ''}`;
}

interface Meeting extends Passage {
  office: Office;
  mac: Mac;
  lateMs: number;
  /** Has the device's next request of the same kind answered so, whatever it asks. */
  answerNext(response: Response): void;
}

const MISHAPS: Record<Mishap, (meeting: Meeting) => Promise<Response | null>> = {
  'request lost': async () => null,
  'request late': ({ wait, lateMs, proceed }) => wait(sleep(lateMs)).then(proceed),
  'request repeated': ({ proceed }) => proceed().finally(proceed),
  'answer lost': ({ proceed }) => proceed().then(() => null),
  'answer late': ({ wait, lateMs, proceed }) => proceed().finally(() => wait(sleep(lateMs))),
  async 'answer repeated'({ proceed, answerNext }) {
    const response = await proceed();
    answerNext(response.clone());
    return response;
  },
  async 'killed before the answer'({ proceed, mac }) {
    await proceed();
    await mac.kill();
    return null;
  },
  async 'power lost before the answer'({ proceed, office, mac }) {
    await proceed();
    await loseUnshared(office, mac, () => mac.losePower());
    return null;
  },
};

/** The traps that lie in the requests' way. */
export class Traps {
  readonly #office: Office;
  readonly #tell: (line: string) => void;
  /** The device whose step is under way. The bank is not told which one calls, and only this one has cause to. */
  actor: Mac | null = null;
  #areSet = true;

  constructor(office: Office, tell: (line: string) => void) {
    this.#office = office;
    this.#tell = tell;
  }

  lay(mac: Mac, { route, mishap, seconds }: Trap): void {
    const isOnRoute = (request: SeenRequest) => ROUTES[route].test(lineOf(request));
    this.#catch(mac, isOnRoute, (passage) => {
      const { method, path } = passage.seen;
      this.#tell(`${mac.name}: ${route}, ${mishap}${mishap.endsWith('late') ? ` by ${seconds} s` : ''}`);
      const { launches } = mac;
      const isSameKind = (next: SeenRequest) =>
        next.method === method && next.path === path && mac.launches === launches;
      const answerNext = (response: Response) => this.#catch(mac, isSameKind, async () => response);
      return MISHAPS[mishap]({ ...passage, office: this.#office, mac, lateMs: seconds * SECOND_MS, answerNext });
    });
  }

  /** Those that no request has met yet never will. */
  clear(): void {
    this.#areSet = false;
  }

  #catch(mac: Mac, isMeant: (request: SeenRequest) => boolean, meet: (passage: Passage) => Promise<Response | null>) {
    const isFromMac = ({ headers }: SeenRequest) => (headers['x-tolvik-device'] ?? this.actor?.id) === mac.id;
    this.#office.sandbox.intercept(
      (request) => this.#areSet && mac.isUp && isFromMac(request) && isMeant(request),
      meet,
    );
  }
}

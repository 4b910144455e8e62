/** What goes wrong: with a device, and with single requests on their way. */
import type { Passage, SeenRequest } from '#sandbox/frame/traffic';
import type { Sandbox } from '#sandbox/sandbox';
import { sleep } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import type { Connection } from '#testing/device-protocol';
import type { Mac } from './mac';
import type { Action } from './office';
import type { FaultName, Mishap, Route, Trap } from './plan';

function connect(connection: Connection): Action {
  return (_office, mac) => mac.device.setConnection(connection).then(() => '');
}

export const FAULTS: Record<FaultName, Action> = {
  // The step's trap is all there is to it.
  disturb: async () => '',
  'go offline': connect('offline'),
  'be cut off': connect('cut off'),
  'come online': connect('online'),
  'be killed': (_office, mac) => mac.kill().then(() => ''),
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
  order: /^POST .*\/prov\/orders\/.*\/(submit|receive)$/,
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
};

/** The traps that lie in the requests' way. */
export class Traps {
  readonly #sandbox: Sandbox;
  readonly #tell: (line: string) => void;
  /** The device whose step is under way. The bank is not told which one calls, and only this one has cause to. */
  actor: Mac | null = null;
  #areSet = true;

  constructor(sandbox: Sandbox, tell: (line: string) => void) {
    this.#sandbox = sandbox;
    this.#tell = tell;
  }

  lay(mac: Mac, { route, mishap, seconds }: Trap): void {
    const isOnRoute = (request: SeenRequest) => ROUTES[route].test(lineOf(request));
    this.#catch(mac, isOnRoute, (passage) => {
      const { method, path } = passage.seen;
      this.#tell(`${mac.name}: ${route}, ${mishap}${mishap.endsWith('late') ? ` by ${seconds} s` : ''}`);
      const isSameKind = (next: SeenRequest) => next.method === method && next.path === path;
      const answerNext = (response: Response) => this.#catch(mac, isSameKind, async () => response);
      return MISHAPS[mishap]({ ...passage, mac, lateMs: seconds * SECOND_MS, answerNext });
    });
  }

  /** Those that no request has met yet never will. */
  clear(): void {
    this.#areSet = false;
  }

  #catch(mac: Mac, isMeant: (request: SeenRequest) => boolean, meet: (passage: Passage) => Promise<Response | null>) {
    const isFromMac = ({ headers }: SeenRequest) => (headers['x-tolvik-device'] ?? this.actor?.id) === mac.id;
    this.#sandbox.intercept((request) => this.#areSet && mac.isUp && isFromMac(request) && isMeant(request), meet);
  }
}

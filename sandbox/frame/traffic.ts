/** Everything that passes through the sandbox: the list of requests, and the faults laid in their way. */
import { sleep } from '#shared/clock';
import { parseJson } from '#shared/values';

export interface SeenRequest {
  method: string;
  host: string;
  path: string;
  query: Record<string, string>;
  /** By their names in lower case. */
  headers: Record<string, string>;
  body: Buffer;
  /** The body read as JSON; null when it is none. */
  readonly json: unknown;
  /** It came through a tunnel of the relay. */
  isRelayed: boolean;
  /** Null while no answer has been sent, and when none ever is. */
  status: number | null;
}

/**
 * Which requests are meant. A text is a piece of the host and path, after a method if wanted:
 * "/auth/start", "POST /auth/start", "portal.corvane.example".
 */
export type RequestMatch = string | RegExp | ((request: SeenRequest) => boolean);

interface Failure {
  /** 0 cuts the connection without an answer. */
  status: number;
  /** Sent as JSON. */
  body?: unknown;
  headers?: Record<string, string>;
  /** How many requests fail; one unless given. */
  times?: number;
}

interface Hold {
  /** Resolves when the request is waiting. */
  arrived: Promise<SeenRequest>;
  release(): void;
}

/** How tests watch and disturb the traffic. A fault meets the next request that matches, and is then spent. */
export interface TrafficControls {
  /** The requests so far, oldest first. */
  requests(match?: RequestMatch): SeenRequest[];
  /** Answers with a failure, 503 unless given. The stand-in never sees the request. */
  failNext(match: RequestMatch, failure?: Failure): void;
  /** Lets the stand-in act, then cuts the connection in place of its answer. */
  dropNext(match: RequestMatch): void;
  /** Keeps the request from the stand-in until the clock has moved on by so much. */
  delay(match: RequestMatch, ms: number): void;
  /** Keeps the request from the stand-in until it is released. */
  hold(match: RequestMatch): Hold;
  /** Leaves the request to `meet`, for a fault that the others cannot play. Null cuts the connection. */
  intercept(match: RequestMatch, meet: (passage: Passage) => Promise<Response | null>): void;
  /** While offline, every connection is cut before any stand-in sees it. */
  setOffline(offline: boolean): void;
  /** How many requests are waiting on purpose: delayed, held or parked by their stand-in. */
  parked(): number;
}

export interface Passage {
  seen: SeenRequest;
  /** Hands the request to its stand-in, anew with each call. */
  proceed(): Promise<Response>;
  /** Waits on purpose. */
  wait<Value>(until: Promise<Value>): Promise<Value>;
}

interface Fault {
  match: RequestMatch;
  remaining: number;
  apply(passage: Passage): Promise<Response | null>;
}

const MOST_REQUESTS_KEPT = 5000;

function matches(match: RequestMatch, request: SeenRequest): boolean {
  if (typeof match === 'function') return match(request);
  const place = `${request.host}${request.path}`;
  if (match instanceof RegExp) return match.test(`${request.method} ${place}`);
  const [, method = request.method, piece = ''] = /^(?:([A-Z]+) )?(.*)$/.exec(match) ?? [];
  return method === request.method && place.includes(piece);
}

async function describe(request: Request, isRelayed: boolean): Promise<SeenRequest> {
  const url = new URL(request.url);
  const body = Buffer.from(await request.arrayBuffer());
  return {
    method: request.method,
    host: url.hostname,
    path: url.pathname,
    query: Object.fromEntries(url.searchParams),
    headers: Object.fromEntries(request.headers),
    body,
    get json() {
      return parseJson(body.toString());
    },
    isRelayed,
    status: null,
  };
}

export function createTraffic() {
  const seenRequests: SeenRequest[] = [];
  const faults: Fault[] = [];
  const parked = new Set<Request>();
  let isOffline = false;

  async function park<Value>(request: Request, until: Promise<Value>): Promise<Value> {
    parked.add(request);
    try {
      return await until;
    } finally {
      parked.delete(request);
    }
  }

  function addFault(match: RequestMatch, apply: Fault['apply'], times = 1): void {
    faults.push({ match, apply, remaining: times });
  }

  const controls: TrafficControls = {
    requests: (match = '') => seenRequests.filter((request) => matches(match, request)),
    failNext(match, { status, body = { ok: false }, headers, times } = { status: 503 }) {
      addFault(match, async () => (status === 0 ? null : Response.json(body, { status, headers })), times);
    },
    dropNext: (match) => addFault(match, ({ proceed }) => proceed().then(() => null)),
    delay: (match, ms) => addFault(match, ({ wait, proceed }) => wait(sleep(ms)).then(proceed)),
    hold(match) {
      const arrival = Promise.withResolvers<SeenRequest>();
      const gate = Promise.withResolvers<void>();
      addFault(match, ({ seen, wait, proceed }) => {
        arrival.resolve(seen);
        return wait(gate.promise).then(proceed);
      });
      return { arrived: arrival.promise, release: gate.resolve };
    },
    intercept: addFault,
    setOffline(offline) {
      isOffline = offline;
    },
    parked: () => [...parked].filter((request) => !request.signal.aborted).length,
  };

  /** Records a request and takes it through any fault to its stand-in. Null cuts the connection. */
  async function pass(
    incoming: Request,
    route: (request: Request) => Promise<Response>,
    isRelayed: boolean,
  ): Promise<Response | null> {
    if (isOffline) return null;
    const { url, method, headers, signal } = incoming;
    const seen = await describe(incoming, isRelayed);
    if (seenRequests.push(seen) > MOST_REQUESTS_KEPT) seenRequests.shift();

    const body = seen.body.length > 0 ? new Uint8Array(seen.body) : null;
    const proceed = () => route(new Request(url, { method, headers, signal, body }));
    const wait: Passage['wait'] = (until) => park(incoming, until);
    const fault = faults.find(({ match, remaining }) => remaining > 0 && matches(match, seen));
    if (fault) fault.remaining -= 1;
    const response = await (fault ? fault.apply({ seen, proceed, wait }) : proceed());
    seen.status = response?.status ?? null;
    return response;
  }

  return { controls, park, pass };
}

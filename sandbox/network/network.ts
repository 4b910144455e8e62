/** What every family of routes builds on: the service's state, and routes that have checked who is calling. */

import { type Context, Hono } from 'hono';
import type { StandInContext } from '#sandbox/frame/stand-in';
import { ABILITIES, type NeededAbility } from '#shared/abilities';
import { NETWORK_API_PATH } from '#shared/addresses';
import { ANSWER_CODES } from '#shared/answer-codes';
import { now } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import type { FeatureName } from '#shared/features';
import { type JsonRecord, parseJson, record } from '#shared/values';
import { type Company, Directory, type Membership, type Person } from './directory';
import { CompanyKeys, isSignedWithCompanyKey } from './keys/company-keys';
import { Logs } from './log/logs';
import { refuse } from './refusals';
import { Codes } from './sign-in/codes';
import { type Device, Devices, passThroughEnd, type SignedRequest } from './sign-in/devices';

type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';

export interface Call extends SignedRequest {
  request: Request;
  /** The JSON body; empty when there is none. */
  body: JsonRecord;
  query: Record<string, string>;
  /** A `:name` of the route's path. */
  param(name: string): string;
}

export interface PersonCall extends Call {
  person: Person;
  device: Device;
  token: string;
}

/** A person's standing in one company. */
export interface Grant {
  company: Company;
  /** Null for an administrator passing through, and for the holder of the company's key. */
  membership: Membership | null;
  abilities: string[];
  can(ability: NeededAbility): boolean;
}

export type CompanyCall = PersonCall & Grant;

/** One ability, or any one of several. */
type Need = NeededAbility | readonly NeededAbility[];

/** Answers the `data` of a 200, or a whole `Response`. To refuse, call `refuse`. */
type Handler<Given> = (call: Given) => unknown;

/** A family's share of the "me" answer: members at its top, and members of each company's entry. */
export interface MePart {
  top?(call: PersonCall): JsonRecord;
  company?(grant: Grant, call: PersonCall): JsonRecord;
}

function grantOf(company: Company, membership: Membership | null): Grant {
  const abilities = membership?.abilities ?? company.supportAbilities;
  return { company, membership, abilities, can: (ability) => ability === 'member' || abilities.includes(ability) };
}

/** A client that does not name personal accounts among its kinds would not know what to do with one. */
function knowsKindOf({ type }: Company, { headers }: Call): boolean {
  return type !== 'personal' || (headers.get('X-Tolvik-Kinds') ?? '').split(',').includes(type);
}

async function readCall({ req }: Context): Promise<Call> {
  const { pathname, search } = new URL(req.url);
  const bytes = Buffer.from(await req.arrayBuffer());
  return {
    request: req.raw,
    method: req.method,
    path: `${pathname.slice(NETWORK_API_PATH.length + 1)}${search}`,
    headers: req.raw.headers,
    bytes,
    body: record(parseJson(bytes.toString())),
    query: req.query(),
    param: (name) => req.param(name) ?? '',
  };
}

export class Network {
  /** For addresses outside the API, such as pages that open in the browser. */
  readonly routes = new Hono();
  readonly directory: Directory;
  readonly devices: Devices;
  readonly companyKeys: CompanyKeys;
  readonly log: Logs;
  readonly codes = new Codes();
  readonly meParts: MePart[] = [];
  /** The feature switches that are on, for everyone. A family adds its own; tests may delete one. */
  readonly features: Set<FeatureName>;
  readonly keep: StandInContext['keep'];
  readonly park: StandInContext['park'];
  /** How far the service's clock is ahead of the devices'. */
  clockSkewMs = 0;

  constructor({ keep, park }: StandInContext) {
    this.keep = keep;
    this.park = park;
    this.features = keep('network.features', () => new Set());
    this.directory = new Directory(keep);
    this.devices = new Devices(keep, () => this.now());
    this.companyKeys = new CompanyKeys(keep, () => this.now());
    this.log = new Logs(keep, () => this.now());
    this.routes.use(`${NETWORK_API_PATH}/*`, async (context, next) => {
      await next();
      context.header('X-Tolvik-Server-Time', String(Math.floor(this.now() / SECOND_MS)));
    });
  }

  now(): number {
    return now() + this.clockSkewMs;
  }

  nowIso(): string {
    return new Date(this.now()).toISOString();
  }

  /** A route that anyone may call. `path` follows the API's root: "thistlecomb/auth/start". */
  openRoute(method: Method, path: string, handler: Handler<Call>): void {
    this.routes.on(method, `${NETWORK_API_PATH}/${path}`, async (context) => {
      const answer = await handler(await readCall(context));
      return answer instanceof Response ? answer : Response.json({ message: 'OK', data: answer ?? null });
    });
  }

  /** A route signed as a person. `path` follows "thistlecomb/". */
  personRoute(method: Method, path: string, handler: Handler<PersonCall>): void {
    // Some of these are about a company that only their body or their record names.
    this.openRoute(method, `thistlecomb/${path}`, (call) =>
      handler(this.authenticate(call, [null, ...this.directory.companies.keys()])),
    );
  }

  /** A company's route, signed with its key or as a person who has what it needs there. `path` follows "quendrill/<uid>/". */
  companyRoute(method: Method, path: string, need: Need, handler: Handler<CompanyCall>): void {
    this.openRoute(method, `quendrill/:companyUid{[0-9a-fA-F-]+}/${path}`, (call) => {
      const uid = call.param('companyUid').toLowerCase();
      if (isSignedWithCompanyKey(call)) return handler(this.withCompanyKey(call, uid));
      return handler(this.inCompany(this.authenticate(call, [uid]), uid, need));
    });
  }

  authenticate(call: Call, companyUids: (string | null)[]): PersonCall {
    const { device, token } = this.devices.authenticate(call, companyUids);
    return { ...call, device, token, person: this.directory.person(device.personUid) };
  }

  /** Whoever holds a company's key may do everything in it. */
  withCompanyKey(call: Call, companyUid: string): CompanyCall {
    const holder = this.companyKeys.authenticate(call, companyUid);
    const company = this.directory.company(companyUid);
    const abilities = ABILITIES.map(({ id }) => id);
    return { ...call, ...holder, token: '', company, membership: null, abilities, can: () => true };
  }

  /** Refuses unless the caller may act in the company as `need` says. */
  inCompany(call: PersonCall, companyUid: string, need: Need = 'member'): CompanyCall {
    const company = this.directory.companies.get(companyUid.toLowerCase());
    const membership = company && this.directory.findMembership(call.person, company);
    if (!company || !(membership || call.person.isAdmin))
      refuse(403, ANSWER_CODES.notAMember, 'You are not a member of this company.');
    if (!knowsKindOf(company, call))
      refuse(409, ANSWER_CODES.unknownCompanyKind, 'This app does not know personal accounts.');
    if (!membership && !this.passesThrough(call))
      refuse(403, ANSWER_CODES.stepUpNeeded, 'Enter your authenticator code.');
    const grant = grantOf(company, membership ?? null);
    if (![need].flat().some(grant.can))
      refuse(403, ANSWER_CODES.roleRefused, 'Your role in this company does not allow this.');
    return { ...call, ...grant };
  }

  /** Every company that the caller is shown: their memberships and, for an administrator, all the others. */
  grantsOf(call: PersonCall): Grant[] {
    return [...this.directory.companies.values()].flatMap((company) => {
      const membership = this.directory.findMembership(call.person, company) ?? null;
      return (membership || call.person.isAdmin) && knowsKindOf(company, call) ? [grantOf(company, membership)] : [];
    });
  }

  /** Whether the caller is an administrator whose pass-through is open now. */
  passesThrough({ person, device }: PersonCall): boolean {
    return person.isAdmin && this.now() < (passThroughEnd(device) ?? 0);
  }
}

/** Wise Business: its API behind a token, with statements and funding behind a signed challenge. */
import { randomUUID } from 'node:crypto';
import { Hono } from 'hono';
import type { StandInContext } from '#sandbox/frame/stand-in';
import { WISE_API_URLS } from '#shared/addresses';
import type { JsonRecord } from '#shared/values';
import { Access, type WiseState } from './access';
import { paymentRoutes } from './payments';
import { Profile } from './profile';
import { readRoutes } from './reads';
import type { Token } from './records';

/** Each profile numbers its records from its own id on, so no two of them meet. */
const IDS_PER_PROFILE = 1_000_000;

export function wiseStandIn(context: StandInContext) {
  const state = context.keep<WiseState>('wise', () => ({ profiles: [], tokens: new Map() }));
  const access = new Access(state);

  function profile(name: string): Profile {
    const held = state.profiles.find((each) => each.name === name);
    if (!held) throw new Error(`Wise has no profile named ${name}.`);
    return new Profile(held);
  }

  function addProfile(name: string, address?: JsonRecord): Profile {
    const id = (state.profiles.length + 1) * IDS_PER_PROFILE;
    const lists = { balances: [], entries: [], recipients: [], quotes: [], transfers: [] };
    state.profiles.push({ id, name, address, serial: id, cards: null, movements: new Map(), ...lists });
    return profile(name);
  }

  /** A person creates an API token. Deleting it from `tokens` revokes it. */
  function addToken(profiles: Profile[], secret: string = randomUUID()): { secret: string; token: Token } {
    const profileIds = profiles.map((each) => each.state.id);
    const token: Token = { profileIds, publicKeyPem: null, challenges: new Set(), mayFund: true };
    state.tokens.set(secret, token);
    return { secret, token };
  }

  return {
    hosts: Object.values(WISE_API_URLS).map((url) => new URL(url).hostname),
    routes: new Hono().route('/', readRoutes(access)).route('/', paymentRoutes(access)),
    handle: { addProfile, profile, addToken, tokens: state.tokens },
  };
}

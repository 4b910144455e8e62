/** The switches that the network service turns on for the signed-in person, and what two of them carry. */

import { isIPv4 } from 'node:net';
import { background } from '#core/base/background';
import { perRun } from '#core/base/lifecycle';
import { log } from '#core/base/log';
import { recall, remember } from '#core/network/remembered';
import { SERVICE_NAME } from '#shared/addresses';
import { type Cancel, nowIso } from '#shared/clock';
import type { FeatureFlags, FeatureName } from '#shared/features';
import { isRecord, record, text } from '#shared/values';

const FEATURES_KEY = 'sync:features';
/**
 * One lower-case letter and up to 63 more characters, so a name has at most 64.
 */
const SWITCH_NAME = /^[a-z][a-z0-9_]{0,63}$/;
/**
 * From 6 to 100 characters: `svc-123` has seven and passes, `short` has five and fails.
 */
const FEDERATION_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{5,99}$/;

/** The fixed address through which calls to a bank's API can go. */
export interface RelayInfo {
  /**
   * Null when no usable https address was given. The relay still counts, since only `ipv4` is
   * required.
   */
  url: string | null;
  ipv4: string;
}

export interface AiFederationInfo {
  issuer: string;
  organizationId: string;
  serviceAccountId: string;
  federationRuleId: string;
  workspaceId: string;
}

/** The federation as the service writes it, and as it is stored. */
interface AiFederation {
  issuer: string;
  organization_id: string;
  service_account_id: string;
  federation_rule_id: string;
  workspace_id: string;
}

interface FeatureState {
  features: FeatureFlags;
  relay?: RelayInfo;
  ai_federation?: AiFederation;
}

type Listener = (flags: FeatureFlags, previous: FeatureFlags) => void;

interface Known extends FeatureState {
  /**
   * False while nothing was stored and no answer has come. All switches then read as off.
   */
  heard: boolean;
}

/**
 * `known` stays unset until the first read or the first answer, so the stored row is fetched only
 * when needed.
 */
const state = perRun<{ known?: Known; listeners: Set<Listener> }>(() => ({ listeners: new Set() }));

/**
 * Keeps only names whose value is exactly true. A switch that is off is therefore absent, not
 * false, and `namesOf` relies on this when it compares by keys alone.
 */
function parseFlags(value: unknown): FeatureFlags {
  const names = Object.entries(record(value)).filter(([name, on]) => on === true && SWITCH_NAME.test(name));
  return Object.fromEntries(names.map(([name]) => [name, true]));
}

function parseRelay(value: unknown): RelayInfo | undefined {
  const ipv4 = text(record(value).ipv4).trim();
  const url = text(record(value).url).trim();
  return isIPv4(ipv4) ? { url: /^https:\/\/\S+$/.test(url) ? url : null, ipv4 } : undefined;
}

/** An https address that is an origin and nothing more. */
function parseIssuer(value: unknown): string | null {
  const url = URL.parse(text(value));
  // Text that cannot be read as an address gives a null `url`, whose protocol is undefined, so it
  // is turned away here too.
  if (url?.protocol !== 'https:' || url.username || url.password) return null;
  return url.pathname === '/' && !url.search && !url.hash ? url.origin : null;
}

function parseAiFederation(value: unknown): AiFederation | undefined {
  const given = record(value);
  const issuer = parseIssuer(given.issuer);
  const ids = {
    organization_id: text(given.organization_id).trim(),
    service_account_id: text(given.service_account_id).trim(),
    federation_rule_id: text(given.federation_rule_id).trim(),
    workspace_id: text(given.workspace_id).trim(),
  };
  // All or nothing: one id that does not fit drops the whole federation.
  return issuer && Object.values(ids).every((id) => FEDERATION_ID.test(id)) ? { issuer, ...ids } : undefined;
}

/** The service's answer and the stored row have the same members. */
function parseFeatureState(value: unknown): FeatureState {
  const given = record(value);
  // The flags come first because they decide whether the relay and the federation are looked at.
  // Details sent without their switch are dropped.
  const features = parseFlags(given.features);
  return {
    features,
    relay: features.revolut_relay ? parseRelay(given.relay) : undefined,
    ai_federation: features.ai_federation ? parseAiFederation(given.ai_federation) : undefined,
  };
}

/**
 * The first call in a run parses the stored row; later calls return the same object from memory.
 * Callers in this module must not change it, which is why the exported getters hand out copies.
 */
function load(): Known {
  const held = state();
  if (!held.known) {
    const stored = recall(FEATURES_KEY);
    held.known = { ...parseFeatureState(stored), heard: stored !== null };
  }
  return held.known;
}

export function hasFeature(name: FeatureName): boolean {
  return load().features[name] === true;
}

export function featureFlags(): FeatureFlags {
  return { ...load().features };
}

export function relayInfo(): RelayInfo | null {
  const { relay } = load();
  return relay ? { ...relay } : null;
}

export function aiFederationInfo(): AiFederationInfo | null {
  const federation = load().ai_federation;
  if (!federation) return null;
  return {
    issuer: federation.issuer,
    organizationId: federation.organization_id,
    serviceAccountId: federation.service_account_id,
    federationRuleId: federation.federation_rule_id,
    workspaceId: federation.workspace_id,
  };
}

/** Provisioning and the fleet budget each build on the budget. */
export function budgetParts(): {
  budgetV2: boolean;
  provisioning: boolean;
  budgetFleet: boolean;
} {
  const flags = featureFlags();
  // With `provisioning` on and `budget_v2` off, all three parts come out false.
  const budgetV2 = flags.budget_v2 === true;
  return {
    budgetV2,
    provisioning: budgetV2 && flags.provisioning === true,
    budgetFleet: budgetV2 && flags.budget_fleet === true,
  };
}

/** Whether the service has ever told this Mac its switches, so that "off" is known and not just assumed. */
export function featuresHeard(): boolean {
  return load().heard;
}

/**
 * Listeners form a set, so adding the same function twice registers it once, and either returned
 * cancel removes it.
 */
export function onFeaturesChanged(listener: Listener): Cancel {
  const { listeners } = state();
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

/**
 * Sorted, so that the same switches in another order do not count as a change.
 */
function namesOf(flags: FeatureFlags): string {
  return Object.keys(flags).sort().join(', ');
}

/** Takes the switches from the service's "me" answer. */
export function rememberFeatures(me: unknown): FeatureFlags {
  // Must be read before `known` is replaced. In a new run this also loads the stored row, so the
  // first answer is compared with what was known before the restart.
  const previous = featureFlags();
  if (!isRecord(me)) return previous;
  const next = parseFeatureState(me);
  // Set before the listeners are called, so a listener that asks `hasFeature` gets the new
  // switches.
  state().known = { ...next, heard: true };
  // Written for every readable answer, changed or not, which keeps `seenAt` current. Parsing the
  // row ignores `seenAt`.
  remember(FEATURES_KEY, { ...next, seenAt: nowIso() });
  // Only the names of the switches are compared. A new relay address under the same switches is
  // stored but not announced.
  if (namesOf(next.features) !== namesOf(previous)) {
    log.info(`[features] ${SERVICE_NAME}: ${namesOf(next.features) || 'none'} on`);
    // Goes through a copy of the set, so a listener may cancel itself or add another without
    // disturbing this round. Each one also gets its own copies of the flags.
    for (const listener of [...state().listeners]) {
      background('[features] a listener', () => listener({ ...next.features }, { ...previous }));
    }
  }
  return featureFlags();
}

/** The counterparties of the whole network: each is kept once, whichever company meets it. */
import { isRecord, type JsonRecord, records } from '#shared/values';
import { hashHex } from './crypto';
import type { Network } from './network';
import { refuse, requiredText } from './refusals';

const MAX_PER_CALL = 150;
const FACTS = ['kind', 'iban', 'bic', 'name', 'country', 'city', 'address', 'merchant_key'];
const KEY_SHAPES: Record<string, RegExp> = {
  bank: /^(iban:[A-Z0-9]{8,34}|name:[A-Z ]+\|([A-Z]{2})?)$/,
  merchant: /^merchant:[A-Z ]+\|([A-Z]{2})?$/,
};

/** Derived from the key, so that a demo made twice is the same. */
function uidFor(key: string): string {
  return hashHex(key).replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12}).*$/, '$1-$2-5$3-8$4-$5');
}

function checkedKey(item: JsonRecord): string {
  const key = requiredText(item, 'key');
  if (!KEY_SHAPES[requiredText(item, 'kind')]?.test(key)) refuse(422, null, `Not the key of such a party: ${key}`);
  return key;
}

export function counterpartyRoutes(network: Network) {
  /** By identity key, in the form in which they are sent. */
  const parties = network.keep('network.counterparties', () => new Map<string, JsonRecord>());

  function resolve(item: JsonRecord): JsonRecord {
    const key = checkedKey(item);
    const known = parties.get(key);
    const party = known ?? { tolvik_uid: uidFor(key) };
    for (const fact of FACTS) party[fact] ??= item[fact];
    if (isRecord(item.enrichment)) Object.assign(party, { enrichment: item.enrichment, enriched_at: network.nowIso() });
    parties.set(key, party);
    return { key, created: !known, ...party };
  }

  network.companyRoute('POST', 'counterparties/resolve', 'member', ({ body }) => {
    const items = records(body.items);
    if (items.length === 0 || items.length > MAX_PER_CALL) refuse(422, null, `Send 1 to ${MAX_PER_CALL} parties.`);
    return { results: items.map(resolve) };
  });

  return parties;
}

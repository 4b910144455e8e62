/** Asks VIES whether VAT numbers are registered. Naming the company as requester earns a number that proves the check. */
import { log } from '#core/base/log';
import { cleanViesText, viesLookup } from '#core/ledger/lookups';
import { scopeIds, scopeSql } from '#core/store/companies';
import { sql } from '#core/store/db';
import { LOOKUP_USER_AGENT, VIES_URL } from '#shared/addresses';
import { withAbortAfter } from '#shared/async';
import { nowIso } from '#shared/clock';
import { SECOND_MS } from '#shared/days';
import { errorText } from '#shared/errors';
import { compactTaxNumber } from '#shared/papers/tax-numbers';
import { type JsonRecord, list, record } from '#shared/values';
import { cardFactsOf } from '../company-identity';
import { EU, normalizeCountryCode } from '../law/countries';
import { checkTaxId, type TaxIdCheck } from '../tax-numbers';
import {
  freshlyCheckedNumbers,
  PER_RUN,
  type StoredViesAnswer,
  storeVies,
  type ViesAnswer,
  viesAnswer,
} from './answers';

const QUALIFIED_CHECK_PATH = '/taxation_customs/vies/rest-api/check-vat-number';
const TIMEOUT_MS = 15 * SECOND_MS;

/** A number as VIES takes it. */
interface ViesNumber {
  country: string;
  national: string;
}

/** The code under which VIES knows a member state; null for any other country. */
function viesCountry(code: string | null | undefined): string | null {
  const country = normalizeCountryCode(code);
  if (!country || !EU.has(country)) return null;
  return country === 'GR' ? 'EL' : country;
}

function viesNumber(compact: string, fallbackCountry?: string | null): ViesNumber | null {
  const prefix = viesCountry(compact.slice(0, 2));
  const country = prefix ?? viesCountry(fallbackCountry);
  const national = prefix ? compact.slice(2) : compact;
  return country && national ? { country, national } : null;
}

async function postCheck(number: ViesNumber, requester: ViesNumber, signal: AbortSignal): Promise<JsonRecord> {
  const response = await fetch(VIES_URL + QUALIFIED_CHECK_PATH, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', Accept: 'application/json', 'User-Agent': LOOKUP_USER_AGENT },
    body: JSON.stringify({
      countryCode: number.country,
      vatNumber: number.national,
      requesterMemberStateCode: requester.country,
      requesterNumber: requester.national,
    }),
    signal,
  });
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  return record(await response.json());
}

async function qualifiedCheck(number: ViesNumber, requester: string): Promise<ViesAnswer | null> {
  const asker = viesNumber(requester);
  if (!asker) return null;
  try {
    const body = await withAbortAfter(TIMEOUT_MS, (signal) => postCheck(number, asker, signal));
    if (typeof body.valid !== 'boolean' || body.actionSucceed === false || list(body.errorWrappers).length > 0)
      return null;
    return {
      vatId: number.country + number.national,
      valid: body.valid,
      name: cleanViesText(body.name),
      address: cleanViesText(body.address),
      checkedAt: nowIso(),
      consultation: cleanViesText(body.requestIdentifier),
      requester,
    };
  } catch (error) {
    log.warn(`[vies] qualified check failed — ${errorText(error, 120)}`);
    return null;
  }
}

/** A qualified check, or else the plain look-up. Null when neither answers; it never rejects. */
export async function viesCheck(
  vatId: string,
  fallbackCountry: string | null,
  requester: string | null,
): Promise<ViesAnswer | null> {
  const compact = compactTaxNumber(vatId);
  const number = viesNumber(compact, fallbackCountry);
  if (!number) return null;
  const qualified = await qualifiedCheck(number, compactTaxNumber(requester));
  if (qualified) return qualified;
  const plain = await viesLookup(compact, fallbackCountry);
  if (!plain) return null;
  const { valid, name, address } = plain;
  return {
    vatId: number.country + number.national,
    valid,
    name,
    address,
    checkedAt: nowIso(),
    consultation: null,
    requester: null,
  };
}

function validEuNumber({ valid, normalized, country }: TaxIdCheck): string | null {
  return valid && EU.has(country ?? '') ? normalized : null;
}

/** The VAT number on the company's card, when it is a valid one of a member state. */
export function requesterFor(mcId: number): string | null {
  const card = scopeIds(mcId)
    .map(cardFactsOf)
    .find((facts) => facts?.vat_number);
  return validEuNumber(checkTaxId(card?.vat_number, card?.tax_country));
}

/** The canonical supplier numbers without a fresh answer, each with the ways in which the documents write it. */
function dueNumbers(mcId: number): [number: string, spellings: string[]][] {
  const scope = scopeSql(mcId);
  const printed = sql<{ written: string; country: string | null }>(`
    SELECT supplier_vat_id AS written, supplier_country AS country FROM parsed_invoices
    WHERE ${scope.sql} AND vision_parsed_at IS NOT NULL AND supplier_vat_id <> ''
    GROUP BY written, country ORDER BY min(id)
  `).all(...scope.args);
  const fresh = freshlyCheckedNumbers();
  const byNumber = Map.groupBy(printed, ({ written, country }) => validEuNumber(checkTaxId(written, country)));
  return [...byNumber].flatMap(([number, rows]) =>
    number && !fresh.has(number) ? [[number, rows.map(({ written }) => written)]] : [],
  );
}

/** For an invoice that had come when VIES last had the number, that answer stands. */
function judgeAgain(mcId: number, supplierNumbers: string[], before: StoredViesAnswer | null): void {
  const scope = scopeSql(mcId);
  sql(`
    UPDATE parsed_invoices SET fiscal_checked_at = NULL
    WHERE ${scope.sql} AND supplier_vat_id IN (SELECT value FROM json_each(?)) AND coalesce(issue_date, '~') > ?
  `).run(...scope.args, JSON.stringify(supplierNumbers), before?.valid ? before.checkedAt.slice(0, 10) : '');
}

/** Asks about the company's suppliers, one after another. A number without an answer stays due. */
export async function runViesPass(
  mcId: number,
  limit = PER_RUN,
): Promise<{ asked: number; answered: number; left: number }> {
  const due = dueNumbers(mcId);
  const asking = due.slice(0, limit);
  const requester = requesterFor(mcId);
  let answered = 0;
  for (const [vatId, spellings] of asking) {
    const answer = await viesCheck(vatId, null, requester);
    if (!answer) continue;
    const before = viesAnswer(vatId);
    // At once, since a pass that is cut short does not ask a fresh number again.
    storeVies({ ...answer, vatId });
    judgeAgain(mcId, spellings, before);
    answered++;
  }
  return { asked: asking.length, answered, left: due.length - asking.length };
}

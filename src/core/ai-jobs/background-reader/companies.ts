/** Which companies have their documents read unasked, by the person's choice and the maker's rule. */
import { rulesFor } from '#core/ledger/company-rules';
import { scopeIds } from '#core/store/companies';
import * as managed from '#core/store/managed-clients';
import { getSettings } from '#core/store/settings';
import { uniqueBy } from '#shared/collections';
import { companyUidOf } from '#shared/managed-client';
import { record } from '#shared/values';

export interface ReaderChoice {
  /** The company's lowest managed client. */
  mcId: number;
  label: string;
  auto: boolean;
  lockedByTolvik: boolean;
  /** The company's own monthly cap. */
  capUsd: number | null;
}

interface ReaderCompany extends ReaderChoice {
  mcIds: number[];
  /** Where the company's choice is stored. */
  switchKey: string;
}

/** In the order in which they are served. */
export function readerCompanies(): ReaderCompany[] {
  const { reader_auto, reader_auto_companies } = getSettings();
  const choices = record(reader_auto_companies);
  const clients = managed.list().toSorted((one, other) => one.id - other.id);
  return uniqueBy(clients, ({ id }) => Math.min(...scopeIds(id))).map((client) => {
    const mcIds = scopeIds(client.id);
    const uid = companyUidOf(client);
    const switchKey = uid ? `uid:${uid}` : `mc:${client.id}`;
    // A choice made before the company had a uid still counts.
    const keys = [switchKey, ...mcIds.map((id) => `mc:${id}`)];
    const chosen = keys.map((key) => choices[key]).find((choice) => typeof choice === 'boolean') ?? reader_auto;
    const rule = rulesFor(client.id)?.reading;
    const lockedByTolvik = rule?.auto === false;
    const capUsd = rule?.monthlyCapUsd ?? null;
    return {
      mcId: client.id,
      label: client.label,
      auto: chosen && !lockedByTolvik,
      lockedByTolvik,
      capUsd,
      mcIds,
      switchKey,
    };
  });
}

/** This device's cap for a month of reading; 0 for none. */
export function deviceCapUsd(): number {
  return Number(getSettings().reader_monthly_cap_usd) || 0;
}

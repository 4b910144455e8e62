/** What the service holds of each company's kind, and who said so. */
import type { CompanyKind } from '#shared/company-kind';
import type { Network } from './network';

export interface KindRecord {
  value: CompanyKind;
  source: 'app' | 'web' | 'admin' | 'inferred';
  by?: string;
  at?: string;
}

/** Answers the records by company uid. They reach the app with "me". */
export function companyKinds(network: Network): Map<string, KindRecord> {
  const kinds = network.keep('network.companyKinds', () => new Map<string, KindRecord>());
  network.meParts.push({
    company: ({ company: { uid, name, type }, membership }) => {
      const kind = kinds.get(uid);
      if (!kind) return {};
      return membership ? { company: { uid, name, type, kind } } : { kind };
    },
  });
  return kinds;
}

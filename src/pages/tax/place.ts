import type { DatePreset } from '#pages/kit/periods';
import type { TabPeriod } from './vat-tab/model';

/** What a person has chosen in the module. Each view writes its own, and opens on it. */
export interface TaxPlace {
  vatPeriod?: TabPeriod;
  packPeriod?: DatePreset;
}

/** What the owner of a yacht pays a year under each head, for every size, use and programme. */
import { q } from '#shared/budget/engine/exact';
import { HEADS, type HeadBucket, type HeadCode } from '#shared/budget/heads';
import { MARKET_BANDS, type MarketBand, type MarketRange } from './bands';
import {
  MARKET_PROGRAMMES,
  MARKET_USES,
  type MarketProgramme,
  type MarketUse,
  OWNER_PAID_FRACTION,
  PROGRAMME_MODIFIERS,
  USE_MODIFIERS,
} from './modifiers';
import { OWN_ESTIMATE, type Provenance } from './sources';

/** Whole euros a year, in hundreds. */
export interface MarketCell extends MarketRange, Provenance {
  band: string;
  use: MarketUse;
  programme: MarketProgramme;
  head: HeadCode;
  bucket: HeadBucket;
  /** Whether the head has a share of the band's budget. The others are 0. */
  seeded: boolean;
}

export function marketCells(): MarketCell[] {
  return MARKET_BANDS.flatMap((band) => MARKET_USES.flatMap((use) => cellsOf(band, use)));
}

function cellsOf({ band, shares_bp, total_running_cost: total }: MarketBand, use: MarketUse): MarketCell[] {
  const weightOf = (head: HeadCode) => q(shares_bp.value[head] ?? 0).mul(USE_MODIFIERS[use].value[head] ?? 1);
  const allWeights = HEADS.reduce((sum, { head }) => sum.add(weightOf(head)), q(0));
  const perWeight = q(OWNER_PAID_FRACTION[use].value).div(allWeights);
  return MARKET_PROGRAMMES.flatMap((programme) =>
    HEADS.map(({ head, bucket }): MarketCell => {
      const share = weightOf(head)
        .mul(perWeight)
        .mul(PROGRAMME_MODIFIERS[programme].value[head] ?? 1);
      const partOf = (euros: number) => share.mul(euros).div(100).rhu() * 100;
      const seeded = head in shares_bp.value;
      const range = { min: partOf(total.min), typ: partOf(total.typ), max: partOf(total.max) };
      return {
        band,
        use,
        programme,
        head,
        bucket,
        ...range,
        seeded,
        tag: 'E',
        src: seeded ? total.src : OWN_ESTIMATE.src,
      };
    }),
  );
}

/** Where the market's figures come from. */
import type { MarketTag } from '#shared/budget/report/market-rates';

/**
 * The letter of `tag` is spelled out under `tags` in the market set.
 */
export interface Provenance {
  /**
   * How directly the figure follows from its sources: taken over, worked out or estimated.
   */
  tag: MarketTag;
  /** Ids of `SOURCES`. */
  src: readonly string[];
}

/**
 * One shared object for figures that rest on no outside publisher. Its id must stay in `SOURCES`,
 * or such figures point at nothing.
 */
export const OWN_ESTIMATE: Provenance = { tag: 'E', src: ['tolvik-e'] };

export interface MarketSource {
  /**
   * What `Provenance.src` refers to. Both are plain strings, so the compiler doesn't notice when
   * an id is renamed here and not there.
   */
  id: string;
  publisher: string;
  title: string;
  /**
   * Null for every entry made through `source`.
   */
  url: string | null;
  year: number;
}

/**
 * The first three arguments are all strings: a publisher and a title in the wrong order would
 * still compile.
 */
function source(id: string, publisher: string, title: string, year: number): MarketSource {
  return { id, publisher, title, url: null, year };
}

/**
 * Published with the set as its `sources`. Two of the ids have no year in them, so the year is to
 * be read from `year` and not from the id. Nothing checks that an id is used once, so a new entry
 * needs one that isn't taken.
 */
export const SOURCES: readonly MarketSource[] = [
  source('breeze-2026', 'Breeze Yachting', 'Cost of owning a yacht: example budgets', 2026),
  source('oi-cost-2026', 'Ocean Independence', 'How much does a superyacht cost', 2026),
  source('oi-own-2026', 'Ocean Independence', 'How much does it cost to own a superyacht', 2026),
  source('oi-ins-2026', 'Ocean Independence', 'Complete guide to yacht insurance', 2026),
  source('oi-crew-2025', 'Ocean Independence', 'A guide to crew management', 2025),
  source('syn-2026', 'SuperyachtNews / Christie Yachts', 'What it really costs to run a superyacht', 2026),
  source('yb-crew-2024', 'YachtBuyer', 'How much does a yacht crew cost', 2024),
  source('for-2026', "First Owner's Reference", 'Chapter 01: the reality of ownership', 2026),
  source('ycc-2026', 'YachtCostCalculator', 'Superyacht running costs (150/200/300 ft)', 2026),
  source('drivas-2026', 'Drivas Yachts', 'Superyacht cost to own', 2026),
  source('fraser-2026', 'Fraser', 'Hidden costs in yacht ownership', 2026),
  source('llo-2026', 'Live Less Ordinary', 'The true cost of superyacht ownership', 2026),
  source('foreland-2026', 'Foreland Marine', 'How much does a superyacht refit cost', 2026),
  source('mby-2024', 'MBY', 'The true cost of running a $3 million superyacht', 2024),
  source('george-2026', 'George Yachts', 'Provisioning', 2026),
  source('frontier-2026', 'Frontier Yachting', 'APA explained', 2026),
  source('helm-2026', 'A yacht-charter advice site', 'What is an APA', 2026),
  source('allied-2026', 'Allied Yachting', 'Riviera charter broker advice (commission)', 2026),
  source('athens-2026', 'Athens Marina', 'Price list', 2026),
  source('alcaidesa-2026', 'Alcaidesa Marina', 'Berthing rates', 2026),
  source('lav-2026', 'Marina Lav', 'Price list from 1 Jan 2026', 2026),
  source('y4k-2026', 'Yachts For Kings', 'Mediterranean dockage fees 2026', 2026),
  source('westnautical-2022', 'West Nautical via Superyacht Content', 'Fuel calculator: how it works', 2022),
  source('argus-2026', 'Argus', 'MGO prices 2026', 2026),
  source('dockwalk-whopays', 'Dockwalk', 'Who pays for it: the charter client or the yacht', 2026),
  source('foreland-crew-2026', 'Foreland Marine', 'Superyacht crew salary and budget guide', 2026),
  source('quarterdeck-2026', 'Quarterdeck', 'Yacht crew salary guide', 2026),
  source(
    'tolvik-e',
    'Tolvik',
    "Tolvik estimate, round 0210 (research of 19 Oct 2026; replace with the yacht's own figures)",
    2026,
  ),
];

/*
 * Answers the requests that only look things up: profiles, balances, cards, statements, activities
 * and transfers. Dated lists pass through `between` for the period and the order, and the paged
 * ones then through `pageOf`, before they are put into the API's form. No route here changes a
 * balance or a ledger entry.
 */
import { Hono } from 'hono';
import { daysBetween } from '#shared/days';
import { compareText } from '#shared/text';
import { numberOr } from '#shared/values';
import type { Access } from './access';
import {
  accountDetailsAnswer,
  activityAnswer,
  balanceAnswer,
  profileAnswer,
  statementLine,
  transferAnswer,
} from './answers';
import { byId, found, refuse } from './records';

const LONGEST_STATEMENT_DAYS = 469;
const LARGEST_PAGE = 100;

/** Newest first. */
function between<Item extends { at: string }>(items: Item[], start?: string, end?: string): Item[] {
  // An empty string counts as missing, which the statement route relies on when it fills absent
  // bounds with ''.
  if (!start || !end) refuse(400, 'NOT_VALID', 'The period is missing.');
  // Both bounds are included. Times are compared as text, so bounds must be written in the same
  // ISO form as `at`. The sorted copy leaves the stored order alone.
  return items.filter(({ at }) => at >= start && at <= end).toSorted((one, other) => compareText(other.at, one.at));
}

function pageOf<Item>(items: Item[], offset: string | undefined, size: string | undefined) {
  const [start, count] = [numberOr(offset, 0), numberOr(size, 10)];
  if (count > LARGEST_PAGE) refuse(400, 'NOT_VALID', 'The page is too large.');
  // Of 25 items, offset 10 and size 10 give items 10 to 19 and the cursor "20". From there 30 is
  // past the end, so the cursor is null.
  return { page: items.slice(start, start + count), cursor: start + count < items.length ? `${start + count}` : null };
}

export function readRoutes(access: Access) {
  return new Hono()
    .get('/v2/profiles', (c) => c.json(access.profiles(c).map(profileAnswer)))
    .get('/v2/profiles/:profile', (c) => c.json(profileAnswer(access.profile(c).state)))
    .get('/v4/profiles/:profile/balances', (c) => {
      const types = c.req.query('types')?.split(',') ?? refuse(400, 'NOT_VALID', 'The types are missing.');
      // Turned into answers before the filter, because a stored balance has no `type`.
      const balances = access.profile(c).state.balances.map(balanceAnswer);
      return c.json(balances.filter(({ type }) => types.includes(type)));
    })
    .get('/v1/profiles/:profile/account-details', (c) => {
      const { balances, name } = access.profile(c).state;
      return c.json(balances.filter(({ iban }) => iban).map((balance) => accountDetailsAnswer(balance, name)));
    })
    .get('/v3/spend/profiles/:profile/cards', (c) => {
      // Null means no card product and gives a 404; an empty list would give a count of 0.
      const cards = found(access.profile(c).state.cards);
      const { pageSize = '10', pageNumber } = c.req.query();
      // Pages count from 1, so page 3 of size 10 starts at offset 20.
      const offset = (numberOr(pageNumber, 1) - 1) * Number(pageSize);
      return c.json({ totalCount: cards.length, cards: pageOf(cards, String(offset), pageSize).page });
    })
    .get('/v1/profiles/:profile/balance-statements/:balance/statement.json', (c) => {
      const { balances, entries } = access.profile(c).state;
      access.requireSca(c);
      const balance = byId(balances, c.req.param('balance'));
      const { currency, intervalStart = '', intervalEnd = '' } = c.req.query();
      const own = between(entries, intervalStart, intervalEnd).filter(({ balanceId }) => balanceId === balance.id);
      // A difference of 469 days still passes; 470 is refused.
      const isTooLong = daysBetween(intervalStart.slice(0, 10), intervalEnd.slice(0, 10)) > LONGEST_STATEMENT_DAYS;
      if (currency !== balance.currency || isTooLong) refuse(400, 'NOT_VALID', 'The statement cannot be made.');
      return c.json({ transactions: own.map((entry) => statementLine(entry, balance)) });
    })
    .get('/v1/profiles/:profile/activities', (c) => {
      const { balances, entries } = access.profile(c).state;
      const { since, until, size, nextCursor } = c.req.query();
      // The feed mixes the entries of the profile's balances, and its cursor is simply the next
      // offset.
      const { page, cursor } = pageOf(between(entries, since, until), nextCursor, size);
      return c.json({
        cursor,
        activities: page.map((entry) => activityAnswer(entry, byId(balances, entry.balanceId))),
      });
    })
    .get('/v1/transfers', (c) => {
      const { profile, createdDateStart, createdDateEnd, status, offset, limit } = c.req.query();
      const all = between(access.profile(c, profile).state.transfers, createdDateStart, createdDateEnd);
      // Without a status each transfer stays. Filtering comes before paging, so the offset counts
      // matching transfers only.
      const wanted = all.filter((transfer) => status?.split(',').includes(transfer.status) ?? true);
      return c.json(pageOf(wanted, offset, limit).page.map(transferAnswer));
    });
}

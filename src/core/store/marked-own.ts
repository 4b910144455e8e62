/**
 * Whether the bank marks a stored transaction as an exchange, or as a move between the customer's own accounts. An index
 * holds the answer for the queries that ask in these very words.
 */
export const MARKED_OWN = `iif(json_valid(data), data ->> 'isExchange' OR data ->> 'sameProfile', NULL)`;

/** What one version of the code says to one input. Both versions get the same inputs, so only what they say can differ. */
export interface Answer {
  question: string;
  /** What is special about the input, in words. An ordinary one has none. */
  madeOf: readonly string[];
  /** The input itself, as a person reads it. */
  input: string;
  says: string;
  /** What somebody who knows how the input was made would say. Missing where that doesn't tell. */
  right?: string;
}

/** What each file of inputs exports as `answers`. The folder is empty, and is removed afterwards. */
export type Answers = (folder: string) => Answer[] | Promise<Answer[]>;

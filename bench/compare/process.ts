/** The process in which one version answers one file of inputs. It sends the answers to `scripts/compare.ts`. */
import type { Answers } from './answer';

const [name, folder = ''] = process.argv.slice(2);
const { answers }: { answers: Answers } = await import(`./${name}.ts`);
process.send?.(await answers(folder), () => process.exit(0));

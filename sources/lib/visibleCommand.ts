/** Shows a command as a shell reads it, where a person would read something else. */
import { EAST_ASIAN, spellOut, visibleText } from "./visibleText";

/** What loses its meaning in quotes: an operator, a pattern, and a path or option that begins a word. */
const CODE = "[;&|<>()[{$`#*\\\\\\n]|\\s[-/~.]";
const HAS_CODE = new RegExp(CODE);

/** Quotes and what passes for them. To a shell, all but two are letters. */
const QUOTES =
  "\\p{Quotation_Mark}\u02F4-\u02F6\u0374\u0384\u1FBD\u1FBF\u1FEF\u1FFD\u1FFE\uA78B\uA78C\u2032-\u2036´ʹ-ʽˈˊˋ˝ˮ՚׳״❛-❞";
// The lookbehinds stand after a mark: in front of it, they would search back from every letter or blank.
/** In "-m’text’" it would pass for a quote behind an option. */
const APOSTROPHE =
  "[’ʼ](?<=[\\p{L}\\p{N}].)(?<!\\s-[\\w-]*.)(?=[\\p{L}\\p{N}])|(?<=\\p{Script=Hebrew})(?:׳|״(?=\\p{Script=Hebrew}))";
const WORDS = `(?:${APOSTROPHE}|(?!${CODE}|[^\\S ])[^${QUOTES}])*`;
/** Without code in it, a quotation misleads nobody, unless it names the end of a here-document. */
const QUOTATION = [
  "“ ”",
  "„ [“”]",
  "‘ ’",
  "״ ״",
  "「 」",
  "『 』",
  "«[\u00A0\u202F]? [\u00A0\u202F]?»",
]
  .map((marks) => {
    const [opening, closing] = marks.split(" ");
    return `${opening}(?<!<<-?\\s*${opening})${WORDS}${closing}`;
  })
  .join("|");

const DASH = "[‐-―−﹣－]";
const POWERLESS = [
  // Blanks that part no words, and accents that stand alone: behind them, "#" begins no comment.
  "[^\\S \\t\\r\\n]|(?<![\\w\\x80-\\u{10FFFF}])\\p{M}",
  // Operators and backslashes. The wide ones are ordinary punctuation beside East Asian letters.
  `[\u037E﹔﹠﹤﹥﹨∖⧵⧹≪˂˃∣ǀ❘]|(?<![${EAST_ASIAN}])[；｜＆＜＞＼](?![${EAST_ASIAN}])`,
  // Dashes that begin no option.
  `(?<!\\S)${DASH}(?=[A-Za-z-]|${DASH})`,
].join("|");

const SUSPECTS = new RegExp(
  `${APOSTROPHE}|${QUOTATION}|((?!["'])[${QUOTES}]|(?<![\\p{L}\\p{N}])[＃﹟♯⋕⌗])|(${POWERLESS})`,
  "gu",
);

/** Also spells out what passes for a blank or an operator or, beside code, for a quote or the sign "#". */
export function visibleCommand(command: string): string {
  const hasCode = HAS_CODE.test(command.trim());
  const shown = command.replace(SUSPECTS, (match, mark?: string, powerless?: string) =>
    powerless || (mark && hasCode) ? spellOut(match) : match,
  );
  return visibleText(shown);
}

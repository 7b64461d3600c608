/*
 * Decides whether the text before the caret may be sent along as context. The field is judged
 * first, by its security, category and host, and then the text itself, by patterns for prompts,
 * commands, credentials, cards and code. A single hit holds back the whole text; nothing is cut
 * out or masked. The order of the checks settles only which kind is reported, since the sending
 * side merely asks whether there is one.
 */
import { EMAIL } from '../text/placeholders.ts'
import { ALNUM, anyOf, isTechnical, pattern, wholeWord, words } from '../text/word-lists.ts'
import type { AppCategory } from '../types.ts'
import { isPrivateHost } from './app-category.ts'

type SensitiveKind = 'prompt' | 'command' | 'url-credentials' | 'secret' | 'card' | 'email-password' | 'code'

/**
 * The m flag lets a prompt count at the start of any line, not just of the text.
 */
const PROMPTS = [
  /^[ \t]*[\w.-]+@[\w.-]+(?::\S*?)?(?:\s+[~/]\S*?)? ?[$#%>](?:\s|$)/m,
  /^[ \t]*~(?:\/\S*?)? ?[$#%>](?:\s|$)/m,
  /^[ \t]*(?:PS )?[A-Za-z]:\\[^\n>]*>/m,
  /^[ \t]*[$#%❯➜λ»]\s+\S/m,
  /^[ \t]*(?:>>> |In \[\d+\]:)/m,
]

const SURE_COMMANDS =
  words(`sudo cd ls git gh npm npx pnpm yarn bun deno node python python3 pip pip3 uv cargo
  rustc curl wget ssh scp rsync sftp docker podman kubectl helm terraform aws gcloud az vercel wrangler supabase
  firebase heroku brew apt apt-get yum dnf pacman chmod chown rm mv cp mkdir grep rg sed awk tar unzip export unset
  psql mysql redis-cli mongosh openssl gpg ssh-keygen pkill launchctl systemctl xcrun xcodebuild mvn gradle dotnet
  composer tmux vim nvim`)
/** These also begin ordinary sentences, so they count only together with shell syntax. */
const POSSIBLE_COMMANDS = words(`ll poetry ruby gem bundle go make cmake touch cat less tail head find zip set
  source echo printf env mongo kill ps top htop defaults security swift java javac php perl screen nano code open`)
/**
 * Needs an argument on the same line, so a lone "git" isn't enough.
 */
const SURE_COMMAND = pattern('m')`^[ \t]*${anyOf(SURE_COMMANDS)}[ \t]+\S`
const COMMAND = pattern('m')`^[ \t]*${anyOf([...SURE_COMMANDS, ...POSSIBLE_COMMANDS])}\s+\S`
/**
 * Tells "cat notes | wc" from a sentence such as "open the door and make tea": both begin with a
 * possible command, but only the first has shell syntax.
 */
const SHELL_SYNTAX = /&&|\|\|| \| | >>? |\$[({]|`| --?[A-Za-z]|[\w-]=\S| (?:~|\.\.?)\/| \/[\w.-]+\//
const SQL = [
  /^[ \t]*(?:SELECT\b[\s\S]{0,2000}\bFROM\b|UPDATE\s+\S+\s+SET\b|INSERT\s+INTO\b|DELETE\s+FROM\b|GRANT\s+\w)/m,
  /^[ \t]*(?:CREATE|DROP|ALTER|TRUNCATE)\s+(?:TABLE|DATABASE|INDEX|USER|SCHEMA)\b/m,
  /^[ \t]*(?:select\s+\*\s+from\b|insert\s+into\s+[\w."]+\s*\(|delete\s+from\s+\S+\s+where\b)/m,
  /^[ \t]*update\s+\S+\s+set\s+[\w."]+\s*=/m,
]

const URL_CREDENTIALS = [
  /[a-z\d+.-]:\/\/[^\s/@:]+:[^\s/@]+@/i,
  pattern('i')`[?&#]${anyOf(
    words(`token key api[_-]?key (?:access|refresh|id)[_-]token secret client[_-]secret sig signature password
      passwd pwd auth code session`),
  )}=`,
]

const TOKEN_FORMS =
  words(String.raw`sk-[\w-]{16,} [srp]k_(?:live|test)_[A-Za-z\d]{10,} gh[pousr]_[A-Za-z\d]{20,}
  github_pat_\w{20,} glpat-[\w-]{16,} (?:xox[a-z]|xapp)-[A-Za-z\d-]{10,} A[KS]IA[A-Z\d]{16} AIza[\w-]{30,}
  ya29\.[\w-]{20,} hf_[A-Za-z\d]{20,} eyJ[\w-]{5,}\.eyJ[\w-]{5,}\.[\w-]+ SG\.[\w-]{16,}\.[\w-]{16,}
  npm_[A-Za-z\d]{30,} dop_v1_[a-f\d]{30,}`)
const KEY_NAMES =
  words(`api[_-]?key secret token passwd password pwd passphrase private[_-]?key access[_-]?key
  credential bearer`)
const SECRET_WORDS =
  words(String.raw`passwords? passwd passcodes? passphrase pass pwd pw pins? otp 2fa mfa cvv cvc csc
  wi-?fi secrets? apikey keys? tokens? login ssn social\ssecurity iban (?:routing|account)\snumber
  (?:access|security|verification|door|gate|one[\s-]time|recovery|backup)\scodes?`)
/**
 * Up to three of these may stand between a secret word and its value, and the value must contain a
 * digit: "password is hunter2" counts, "password is on the desk" doesn't.
 */
const FILLERS = words('is was are = : - / for the my your our of admin root user number here now')
/**
 * The two patterns for long runs know no vendor: 32 characters with a letter and a digit are
 * enough, or 20 if capitals, small letters and digits are mixed. A UUID with both letters and
 * digits, standing alone, therefore counts as a secret.
 */
const SECRETS = [
  pattern()`${wholeWord(TOKEN_FORMS)}`,
  /-----BEGIN [A-Z\d ]*PRIVATE KEY/,
  pattern('i')`${anyOf(KEY_NAMES)}[\w.-]{0,64}["']?\s*[:=]\s*["']?[^\s"']{6,}`,
  /(?:パスワード|暗証番号)\s*[:：は]?\s*[!-~]{4,}/,
  /\b(?:Bearer|Basic|token)\s+[\w.~+/=-]{16,}/,
  /(?<![\w/.-])(?=[\w-]*\d)(?=[\w-]*[A-Za-z])[\w-]{32,}(?![\w/.-])/,
  /(?<![\w+/=-])(?=[\w+/=-]*\d)(?=[\w+/=-]*[a-z])(?=[\w+/=-]*[A-Z])[\w+/=-]{20,}/,
  /(?:^|\s)[A-Z][A-Z\d]*_[A-Z\d_]* *= *\S/,
  pattern('i')`${wholeWord(SECRET_WORDS)}(?:\s*[:=：]\s*|\s+)(?:${anyOf(FILLERS)}\s+){0,3}\S*\d`,
  /\b(?:seed(?: phrase)?|mnemonic|(?:recovery|secret) phrase)\b\s*(?:is\b|[:=])/i,
  /(?<![\d-])\d{3}-\d{2}-\d{4}(?![\d-])/,
  pattern()`(?<!${ALNUM})[A-Z]{2}\d{2}(?: ?[A-Z\d]{4}){3,7}(?: ?[A-Z\d]{1,3})?(?!${ALNUM})`,
]

const PASSWORD_WORD = pattern(
  'i',
)`${wholeWord(words('password passwd passcode pass pwd pw pin login'))}|パスワード|暗証番号`

const SOURCE_CODE = [
  /\w *[!=]==? *\w/,
  /\b(?:if|while|for|switch) *\([^\n]*[=<>!][^\n]*\)/,
  /\w\(["'`]|=>|\)\s*\{|::|#include/,
  /^[ \t]*\}[ \t]*$|;[ \t]*$/m,
  /<\/?[a-z][a-z\d-]*(?:\s[^<>]*)?\/?>/,
  /\bimport\b[^\n]*\bfrom\s*["']/,
  /^[ \t]*(?:def|fn|func|function|class|public|private|const|let|var)\s+\w+\s*[(=:{<]/m,
]
/**
 * Needs the g flag, because its matches are counted. It is used with match() and not with test(),
 * which would remember a position from one text to the next.
 */
const CODE_TOKENS = /[{}[\]]|\(\)|[!=]==?|\+\+|\b\w+\.\w+\(|\b\w+_\w+\b|\b(?:null|undefined|nil|nullptr)\b/g

/**
 * Every second digit from the right is doubled, less 9 if that exceeds 9, and the sum must be a
 * multiple of 10. For 4242424242424242 that is eight times 2 plus eight times 8, or 80.
 */
function passesLuhn(digits: string): boolean {
  const values = [...digits].reverse().map((digit, index) => Number(digit) * (index % 2 ? 2 : 1))
  return values.reduce((sum, value) => sum + (value > 9 ? value - 9 : value), 0) % 10 === 0
}

function hasCardNumber(text: string): boolean {
  // Groups of four with the same separator throughout count without a checksum, so a mistyped card
  // number is held back too.
  if (/(?<!\d)\d{4}([ -])\d{4}\1\d{4}\1\d{1,4}(?!\d)/.test(text)) return true
  // Runs of 13 to 19 digits, however they are spaced, need the checksum. Sixteen zeros would pass
  // it with a sum of 0, hence the demand for two different digits.
  return (text.match(/(?<!\d)\d(?:[ -]?\d){12,18}(?!\d)/g) ?? [])
    .map(run => run.replace(/\D/g, ''))
    .some(digits => new Set(digits).size > 1 && passesLuhn(digits))
}

export function classifySensitiveText(text: string): SensitiveKind | null {
  const has = (...patterns: RegExp[]) => patterns.some(each => each.test(text))
  if (has(...PROMPTS)) return 'prompt'
  if ((has(COMMAND) && has(SHELL_SYNTAX)) || has(SURE_COMMAND, ...SQL)) return 'command'
  if (has(...URL_CREDENTIALS)) return 'url-credentials'
  if (has(...SECRETS)) return 'secret'
  if (hasCardNumber(text)) return 'card'
  // Neither is enough here by itself: an address without a password word goes on to the next
  // check.
  if (has(new RegExp(EMAIL)) && has(PASSWORD_WORD)) return 'email-password'
  // One clear sign of source code suffices, but weaker tokens must come to three: "a[0] = b_c" has
  // two brackets and one name with an underscore.
  if (has(...SOURCE_CODE) || (text.match(CODE_TOKENS)?.length ?? 0) >= 3) return 'code'
  return null
}

const isSensitiveText = (text: string): boolean => classifySensitiveText(text) !== null

/** The only way by which the text before the caret leaves this computer. */
export function surroundingTextToSend(
  before: string,
  field: { category: AppCategory; host: string | null; hostRefused?: boolean; secure: boolean },
): string | undefined {
  // A null host isn't private, so apps without a web page are judged by the other conditions.
  const staysHere =
    field.secure || isTechnical(field.category) || field.hostRefused || isPrivateHost(field.host)
  // Text of nothing but white space gives undefined as well; other text is returned as it came,
  // untrimmed.
  return !before.trim() || staysHere || isSensitiveText(before) ? undefined : before
}

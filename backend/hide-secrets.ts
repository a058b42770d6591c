import { existsSync } from 'node:fs'
import { isAbsolute } from 'node:path'
import { HIDDEN, isSecretName, looksLikeKey } from '@shared/secret-words.ts'

const MIN_LENGTH = 8

/** Tells if a value is a path. A path to a secret isn't secret itself. */
const isPath = (value: string) => value.startsWith('~/') || (isAbsolute(value) && existsSync(value))

type Named = readonly [name: string, value: string | undefined]

/** Finds values that have a name among a program's arguments: `--api-key VALUE`, `--api-key=VALUE` or `API_KEY=VALUE`. */
export function namedArguments(args: readonly string[]): Named[] {
  return args.flatMap((arg, index): Named[] => {
    const [, name, value] = /^-{0,2}([\w-]+)=(.*)$/s.exec(arg) ?? []
    if (name) return [[name, value]]
    const before = args[index - 1]
    return [[before?.startsWith('-') && !before.includes('=') ? before : '', arg]]
  })
}

function secretsIn([name, value = '']: Named): string[] {
  const text = value.trim().replace(/^(bearer|basic) /i, '')
  const login = /^\w+:\/\/[^/:@\s]*:([^@/\s]+)@/.exec(text)?.[1]
  if (login) return [login]
  return (isSecretName(name) && !isPath(text)) || looksLikeKey(text) ? [text] : []
}

/** Removes secrets from an agent's texts, before they are shown or stored. Knows the keys with which the agent was started. */
export class SecretFilter {
  private readonly secrets: string[]

  constructor(values: readonly Named[]) {
    const found = values.flatMap(secretsIn).filter(({ length }) => length >= MIN_LENGTH)
    const quoted = found.map(secret => JSON.stringify(secret).slice(1, -1))
    // The longest secrets are removed first, because one may contain another.
    this.secrets = [...new Set([...found, ...quoted])].toSorted((one, other) => other.length - one.length)
  }

  clean(text: string): string {
    return this.secrets.reduce(
      (left, secret) => (left.includes(secret) ? left.replaceAll(secret, HIDDEN) : left),
      text,
    )
  }
  /** Returns how much of a text's end may be the beginning of a secret. The rest may come with the next piece. */
  countOpen(text: string): number {
    let open = 0
    for (const secret of this.secrets) {
      const from = Math.max(0, text.length - secret.length + 1)
      for (let at = text.indexOf(secret[0]!, from); at >= 0; at = text.indexOf(secret[0]!, at + 1))
        if (secret.startsWith(text.slice(at))) {
          open = Math.max(open, text.length - at)
          break
        }
    }
    return open
  }
}

/**
 * Fields of events that contain text by the agent. Only these are cleaned. Paths and contents of files stay as they are, because
 * people work with them.
 */
const TALK = new Set([
  'text',
  'message',
  'toolName',
  'displayName',
  'input',
  'displayInput',
  'output',
  'toolTitle',
  'toolDisplayTitle',
  'toolContent',
  'rawInput',
  'planText',
  'content',
  'question',
  'description',
  'title',
  'body',
  'summary',
  'failureScenario',
])
export function cleanTalk<T>(value: T, clean: (text: string) => string, isTalk = false): T {
  if (typeof value === 'string') return (isTalk ? clean(value) : value) as T
  if (Array.isArray(value)) return value.map(one => cleanTalk<unknown>(one, clean, isTalk)) as T
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([key, inner]) => [key, cleanTalk<unknown>(inner, clean, TALK.has(key))]),
  ) as T
}

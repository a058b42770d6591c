/** Words for a password in several languages, as the names of variables have them: without accents. */
export const PASSWORD_WORDS =
  'pass(?:word|wd|phrase|code|wort|e)?|kennwort|motdepasse|mdp|contrasena|clave|senha|sifre|parola?|haslo|heslo|wachtwoord|losenord|salasana'
/** Words in the name of a variable or argument that mark its value as a secret. */
const SECRET_WORDS = new RegExp(
  `^(?:(?:api|access|secret|private)?keys?|tokens?|secrets?|${PASSWORD_WORDS}|pwd|credentials?|pat|cookies?)$`,
  'i',
)
const LAST_WORDS = /^auth(orization)?$/i
/** Names with these last words describe a secret, but don't contain it. */
const ABOUT_WORDS = /^(path|file|dir|url|uri|host|name|type|mode|id|length|size|ttl|expiry)$/i
/** Prefixes of API keys from well-known services. */
const KEY_FORM =
  /^(sk|pk|rk|gsk|xai|hf|npm|ghp|gho|ghs|ghu|github_pat|glpat|xox[abprs]|AKIA|ASIA|AIza|ya29|eyJ)[-_.\w]{16,}$/
export const HIDDEN = '•••'

const wordsOf = (name: string) =>
  name
    .replace(/([a-z\d])([A-Z])/g, '$1_$2')
    .split(/[^A-Za-z\d]+/)
    .filter(Boolean)

export function isSecretName(name: string): boolean {
  const words = wordsOf(name)
  const last = words.at(-1) ?? ''
  if (ABOUT_WORDS.test(last)) return false
  return LAST_WORDS.test(last) || words.some(word => SECRET_WORDS.test(word))
}
export const looksLikeKey = (value: string): boolean => KEY_FORM.test(value)

/** Hides the secrets in arguments such as `--api-key VALUE`, `--api-key=VALUE`, `API_KEY=VALUE` and `X-Api-Key: VALUE`. */
export function hideSecretArguments(args: readonly string[]): string[] {
  return args.map((arg, index) => {
    const [, name = '', sign = '', value = ''] = /^([\w-]+)(=|: *)(.*)$/s.exec(arg) ?? []
    if (name && (isSecretName(name) || looksLikeKey(value))) return name + sign + HIDDEN
    const before = args[index - 1] ?? ''
    const isNamed = before.startsWith('-') && !before.includes('=') && !arg.startsWith('-')
    return (isNamed && isSecretName(before)) || looksLikeKey(arg) ? HIDDEN : hideSecretsInUrl(arg)
  })
}
/** Hides the login and secret query parameters of an address. */
export function hideSecretsInUrl(text: string): string {
  return text
    .replace(/^(\w+:\/\/)[^/?#\s]*@/, `$1${HIDDEN}@`)
    .replace(/([?&])([^=&#]+)=([^&#]*)/g, (whole, sign: string, name: string, value: string) =>
      isSecretName(name) || looksLikeKey(value) ? `${sign}${name}=${HIDDEN}` : whole,
    )
}

/** Hides the secrets in a program's output: `API_KEY=VALUE`, keys of well-known services and logins in addresses. */
export function hideSecretsInText(text: string): string {
  return text
    .replace(/\b([\w-]+)=("[^"\n]*"|'[^'\n]*'|\S+)/g, (whole, name: string) =>
      isSecretName(name) ? `${name}=${HIDDEN}` : whole,
    )
    .replace(/\b\w[\w.-]{16,}/g, word => (looksLikeKey(word) ? HIDDEN : word))
    .replace(/:\/\/[^/\s:@]*:[^/\s@]+@/g, `://${HIDDEN}@`)
}

/** Whether a file usually holds secrets, such as `.env` or a private key. Samples of such files are meant to be shared. */
export function isSecretFile(path: string): boolean {
  const name = path.slice(path.lastIndexOf('/') + 1).toLowerCase()
  if (/\.(example|sample|template|dist|pub)$/.test(name)) return false
  return (
    /^\.env(rc)?(\.|$)|\.env$|^id_(rsa|dsa|ecdsa|ed25519)|^\.(netrc|pgpass|npmrc|pypirc|htpasswd)$|^credentials(\.|$)/.test(
      name,
    ) || /\.(pem|key|p12|pfx|jks|keystore|kdbx)$/.test(name)
  )
}

/** Returns environment variables that give settings to git, besides those that it gets by such variables already. */
export function toSettingsEnvironment(
  settings: readonly (readonly [string, string])[],
): Record<string, string> {
  const before = Number(process.env.GIT_CONFIG_COUNT) || 0
  const variables = settings.flatMap(([key, value], i) => [
    [`GIT_CONFIG_KEY_${before + i}`, key],
    [`GIT_CONFIG_VALUE_${before + i}`, value],
  ])
  return Object.fromEntries([['GIT_CONFIG_COUNT', String(before + settings.length)], ...variables])
}

/** Why a skill can't have this name, which is also its folder's; null when it can. */
export function validateSkillName(name: string): string | null {
  if (!name.trim()) return 'Name is required'
  const isFolder = name === name.trim() && !/[/\\:\0]/.test(name) && name !== '.' && name !== '..'
  return isFolder ? null : 'Use a single folder name'
}

const LIGATURES: Readonly<Record<string, string>> = { æ: 'ae', Æ: 'ae', œ: 'oe', Œ: 'oe', ß: 'ss', ẞ: 'ss' }

/** Replaces letters with accents by those without, for names that may only have the letters a to z: "für" becomes "fur". */
export const withoutAccents = (text: string): string =>
  text
    .replace(/[æÆœŒßẞ]/g, letter => LIGATURES[letter]!)
    .normalize('NFKD')
    .replace(/\p{M}/gu, '')

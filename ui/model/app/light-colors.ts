/*
 * Picks darker colour steps for the light scheme: by a fixed table for named colours, and by
 * measured contrast for a palette.
 */
import { CONTRAST_BACKGROUNDS, contrastRatio } from './color-palette.ts'
import { type Palette, PALETTE_STEPS, type PaletteStep } from './theme-palettes.ts'

/** The step of each colour that stays readable on the light scheme. */
const STEPS: Readonly<Record<string, number>> = {
  ...Object.fromEntries(['slate', 'gray', 'zinc', 'neutral', 'stone', 'indigo'].map(name => [name, 500])),
  ...Object.fromEntries(
    ['orvo', 'red', 'blue', 'violet', 'purple', 'fuchsia', 'pink', 'rose'].map(name => [name, 600]),
  ),
  ...Object.fromEntries(
    ['orange', 'amber', 'yellow', 'lime', 'green', 'emerald', 'teal', 'cyan', 'sky'].map(name => [name, 700]),
  ),
}

/** Gives way to every more specific rule. */
export function lightColorStepsCss(colors: Record<string, string | undefined>): string {
  // Roles without a listed colour get no line. `primary` with `green` gives `--ui-primary:
  // var(--ui-color-primary-700);`.
  const lines = Object.entries(colors).flatMap(([role, name]) =>
    role !== 'neutral' && name && Object.hasOwn(STEPS, name)
      ? [`  --ui-${role}: var(--ui-color-${role}-${STEPS[name]});`]
      : [],
  )
  return [':where(:root:not(.dark)) {', ...lines, '}'].join('\n')
}

export function lightAccentStep(palette: Palette): PaletteStep {
  // A contrast that cannot be computed counts as 0, thus unreadable.
  const readable = (color: string) =>
    (contrastRatio(color, '#FFFFFF') ?? 0) >= 4.5 &&
    (contrastRatio(color, CONTRAST_BACKGROUNDS.light) ?? 0) >= 3
  // The first step in the order of `PALETTE_STEPS` that passes both limits wins; 950 serves if
  // none does.
  return PALETTE_STEPS.find(step => readable(palette[step])) ?? '950'
}

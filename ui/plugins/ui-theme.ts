/** How the interface kit looks everywhere; what a component needs beyond this is a question to ask first. */
export const uiTheme = {
  colors: { primary: 'orvo', neutral: 'neutral' },
  modal: {
    slots: {
      header: 'px-4 py-3 sm:px-4 min-h-12',
      body: 'p-4 sm:p-4',
      footer: 'px-4 py-3 sm:px-4',
      title: 'text-base font-medium',
      close: 'top-2.5 end-3',
    },
    variants: { overlay: { true: { overlay: 'bg-(--app-scrim)' } } },
  },
  button: { defaultVariants: { size: 'sm' } },
  input: { defaultVariants: { size: 'sm' } },
  tooltip: { slots: { content: 'max-w-150 h-auto py-1 text-xs' } },
  kbd: { base: 'normal-case' },
  contextMenu: { defaultVariants: { size: 'sm' } },
  dropdownMenu: { defaultVariants: { size: 'sm' }, slots: { content: 'max-h-100' } },
  toast: { slots: { root: 'rounded-lg p-3 gap-2', title: 'text-sm font-medium', description: 'text-xs' } },
}

// How the components of the UI library look in the whole application. Single views shouldn't differ from this.

/** By these classes, app.css decides which menus and dialogs lie above others. */
const POPUP = 'velmora-popup-overlay'
const DIALOG = 'velmora-dialog-overlay'

const FLOATS = 'rounded-lg bg-float shadow-lg ring-default'
/** Menus open and close without an animation, because they are used constantly. */
const AT_ONCE = 'data-[state=open]:animate-none data-[state=closed]:animate-none'
const FADES_IN = 'data-[state=open]:animate-[fade-in_150ms_ease-out] data-[state=closed]:animate-none'
/** Dialogs fade in and out. While one fades out, the elements behind it can already be clicked. */
const FADES =
  'data-[state=open]:animate-[fade-in_150ms_ease-out] data-[state=closed]:animate-[fade-out_150ms_ease-in] data-[state=closed]:pointer-events-none!'

/** Controls of the same size have the same height, so that they align. The heights are 24, 28, 32 and 36 pixels. */
const CONTROLS = {
  xs: 'px-2 py-1 text-xs/4 gap-1',
  sm: 'px-2.5 py-1.5 text-sm/4 gap-1.5',
  md: 'px-3 py-1.5 text-sm/5 gap-1.5',
  lg: 'px-3 py-2 text-sm/5 gap-2',
}
type Size = keyof typeof CONTROLS
const SIZES = Object.keys(CONTROLS) as Size[]

function sized<T>(build: (size: Size) => T): Record<Size, T> {
  return Object.fromEntries(SIZES.map(size => [size, build(size)])) as Record<Size, T>
}
const iconOf = (size: Size): string => (size === 'xs' ? 'size-3.5' : 'size-4')
const control = sized(size => ({
  base: CONTROLS[size],
  leadingIcon: iconOf(size),
  trailingIcon: iconOf(size),
}))
const small = { size: 'sm' as const }

/** The UI library uses smaller text in wide windows, and leaves more space for icons. This reverts both. */
const fieldCorrections = [
  { fixed: false, size: 'xs', class: 'md:text-xs/4' },
  { fixed: false, size: 'sm', class: 'md:text-sm/4' },
  { fixed: false, size: ['md', 'lg'], class: 'md:text-sm/5' },
  { leading: true, size: 'md', class: 'ps-9' },
]
const field = { variants: { size: control }, compoundVariants: fieldCorrections, defaultVariants: small }

const MENU_ROW = 'px-2 py-1.5 text-sm/4 gap-2'
const menuRows = {
  item: MENU_ROW,
  label: 'px-2 py-1.5 text-xs/4 gap-2',
  itemLeadingIcon: 'size-4',
  itemTrailingIcon: 'size-4',
  empty: 'p-3 text-sm',
}
const menu = (height: string) => ({
  slots: {
    content: `${POPUP} ${FLOATS} ${AT_ONCE} min-w-44 ${height}`,
    label: 'font-normal text-muted',
    // Disabled items aren't red, because red suggests that they could be used.
    item: 'data-disabled:text-muted data-disabled:opacity-50',
    itemLeadingIcon: 'group-data-disabled:text-muted',
    itemDescription: 'group-data-highlighted:text-current',
    itemTrailing: 'ps-4',
    itemTrailingKbds: 'group-data-highlighted:*:bg-transparent group-data-highlighted:*:text-current',
  },
  variants: {
    size: { sm: menuRows },
    active: {
      false: {
        item: 'transition-none before:transition-none data-highlighted:text-inverted data-highlighted:before:bg-primary data-[state=open]:text-inverted data-[state=open]:before:bg-primary',
        itemLeadingIcon:
          'transition-none text-muted group-data-highlighted:text-inverted group-data-[state=open]:text-inverted',
      },
    },
  },
  defaultVariants: small,
})
/**
 * Returns the theme of a list to choose from. The class names must be written in full, because the build searches for them in the
 * source code.
 */
const pickList = (size: string) => ({
  slots: {
    content: `${POPUP} ${FLOATS} ${AT_ONCE} w-auto max-w-120 ${size}`,
    label: 'font-normal text-muted',
    item: 'transition-none before:transition-none data-highlighted:not-data-disabled:text-inverted data-highlighted:not-data-disabled:before:bg-primary',
    itemLeadingIcon: 'transition-none group-data-highlighted:not-group-data-disabled:text-inverted',
    itemDescription: 'group-data-highlighted:not-group-data-disabled:text-inverted',
  },
  variants: {
    size: sized(size => ({ ...control[size], ...menuRows })),
    position: { popper: { content: AT_ONCE } },
  },
  compoundVariants: fieldCorrections,
  defaultVariants: small,
})

const COMBOBOX =
  'min-w-(--reka-combobox-trigger-width) max-h-[min(20rem,var(--reka-combobox-content-available-height,20rem))]'

const choice = {
  slots: { label: 'font-normal' },
  variants: { size: { sm: { wrapper: 'text-sm/4' } } },
  defaultVariants: small,
}
/** A round highlight under the pointer, for checkboxes and the like. It has the primary colour if the element is checked. */
const HALO =
  'relative isolate before:pointer-events-none before:absolute before:top-1/2 before:left-1/2 before:-z-1 before:size-7 before:-translate-1/2 before:rounded-full has-[button:enabled:hover]:before:bg-inverted/8 has-[button:enabled:active]:before:bg-inverted/12 has-[button:enabled:hover:not([data-state=unchecked])]:before:bg-primary/8 has-[button:enabled:active:not([data-state=unchecked])]:before:bg-primary/12'

const dialog = {
  overlay: `${DIALOG} bg-frame/70`,
  // In low windows, first the body gets lower, then a long description. Both scroll, and the buttons stay visible.
  header: 'min-h-12 items-center-safe overflow-y-auto px-4 py-3 sm:px-4',
  body: 'shrink-999 p-4 sm:p-4 [@media(height<40rem)]:min-h-20',
  footer: 'shrink-0 px-4 py-3 sm:px-4',
  wrapper: 'min-w-0',
  // The title may be a long name. It must not cover the close button.
  title: 'pe-7 text-base font-normal wrap-anywhere',
  close: 'top-2.5 end-3',
}

/** Text on a pale background of the same colour needs more contrast, so its colour is stronger. */
const ON_TINT = [
  { variant: ['soft', 'subtle', 'ghost', 'link'], color: 'primary', class: 'text-primary-strong' },
  { variant: ['soft', 'subtle'], color: 'success', class: 'text-success-strong' },
  { variant: ['soft', 'subtle'], color: 'warning', class: 'text-warning-strong' },
  { variant: ['soft', 'subtle'], color: 'error', class: 'text-error-strong' },
  { variant: ['soft', 'subtle'], color: 'info', class: 'text-info-strong' },
] satisfies { variant: string[]; color: string; class: string }[]
export const uiTheme = {
  colors: { primary: 'orvo', neutral: 'neutral' },

  button: {
    slots: { base: 'min-w-6 font-normal disabled:opacity-50 aria-disabled:opacity-50' },
    variants: { size: control },
    // The focus is shown by a ring. Around a filled button, it needs another colour than the button.
    compoundVariants: [
      // The UI library's own ring has too little contrast.
      { color: 'neutral', class: 'focus-visible:outline-2 outline-inverted/70' },
      { variant: 'solid', class: 'focus-visible:outline-2 focus-visible:outline-offset-2 outline-inverted' },
      // Disabled buttons are grey, because a pale primary colour would still attract attention. Buttons that show a loading
      // indicator keep their colour.
      {
        variant: 'solid',
        loading: false,
        class:
          'disabled:bg-accented aria-disabled:bg-accented disabled:text-muted aria-disabled:text-muted disabled:opacity-70 aria-disabled:opacity-70',
      },
      // Square buttons aren't smaller than this, so that people with unsteady hands can hit them.
      { square: true, class: 'min-h-6' },
      ...ON_TINT,
    ],
    defaultVariants: small,
  },
  badge: {
    slots: { base: 'font-normal tabular-nums' },
    variants: {
      size: {
        sm: { base: 'text-[11px]/3 px-1 py-0.5' },
        md: { base: 'text-xs/4 px-1.5 py-0.5', leadingIcon: 'size-3.5', trailingIcon: 'size-3.5' },
      },
    },
    compoundVariants: ON_TINT,
    defaultVariants: small,
  },
  kbd: { base: 'font-normal normal-case', defaultVariants: small },
  chip: { slots: { base: 'font-normal' } },
  avatar: { slots: { fallback: 'font-normal' } },

  input: field,
  inputNumber: {
    ...field,
    defaultVariants: {
      ...small,
      // Turning the mouse wheel over a number field scrolls the page. It doesn't change the number.
      disableWheelChange: true,
      // Half of the world would read “45,000” as 45.
      formatOptions: { useGrouping: false },
    },
  },
  inputMenu: pickList(COMBOBOX),
  inputTags: { ...field, slots: { item: 'font-normal' } },
  textarea: field,
  select: pickList(
    'min-w-(--reka-select-trigger-width) max-h-[min(20rem,var(--reka-select-content-available-height,20rem))]',
  ),
  selectMenu: pickList(COMBOBOX),
  formField: {
    slots: { label: 'font-normal', error: 'mt-1.5 text-xs', help: 'mt-1.5 text-xs', description: 'text-xs' },
    variants: { size: { sm: { root: 'text-sm' } } },
    defaultVariants: small,
  },
  checkbox: { ...choice, slots: { ...choice.slots, container: HALO } },
  checkboxGroup: { slots: { legend: 'font-normal' }, defaultVariants: small },
  radioGroup: {
    slots: { legend: 'font-normal', label: 'font-normal', container: HALO },
    variants: { size: { sm: { legend: 'text-sm', item: 'text-sm/4', fieldset: 'gap-x-4 gap-y-1.5' } } },
    defaultVariants: small,
  },
  switch: choice,

  tabs: {
    slots: { trigger: 'font-normal', list: 'p-0.5' },
    variants: {
      size: sized(size => ({ trigger: CONTROLS[size], leadingIcon: iconOf(size) })),
    },
    compoundVariants: [{ orientation: 'horizontal', variant: 'pill', class: { indicator: 'inset-y-0.5' } }],
    defaultVariants: small,
  },
  dropdownMenu: menu('max-h-[min(40rem,var(--reka-dropdown-menu-content-available-height))]'),
  contextMenu: menu('max-h-[min(40rem,var(--reka-context-menu-content-available-height))]'),
  popover: { slots: { content: `${POPUP} ${FLOATS} ${AT_ONCE}` } },
  tooltip: {
    slots: {
      content: `${POPUP} h-auto max-w-150 gap-2 rounded-md bg-float px-2 py-1 text-xs/4 has-[>[data-slot=text]]:pointer-events-none data-[state=delayed-open]:animate-none data-[state=closed]:animate-none`,
      text: 'overflow-visible whitespace-normal text-clip',
    },
  },
  commandPalette: {
    slots: { label: 'font-normal text-muted' },
    variants: { size: { sm: { ...menuRows, input: '[&>input]:h-10' } } },
    defaultVariants: small,
  },

  modal: {
    slots: dialog,
    variants: {
      transition: { true: { overlay: FADES, content: FADES_IN } },
      overlay: { true: { overlay: 'bg-frame/70' } },
      fullscreen: {
        true: { content: `${DIALOG} velmora-modal-shift` },
        false: { content: `${DIALOG} velmora-modal-shift modal-focus-frame bg-float` },
      },
    },
  },
  slideover: { slots: { ...dialog, content: `${DIALOG} bg-float` } },
  drawer: {
    slots: { overlay: dialog.overlay, content: `${DIALOG} bg-float`, title: 'text-base font-normal' },
  },

  toaster: {
    slots: { viewport: 'velmora-toast-overlay sm:w-xl' },
    variants: {
      position: {
        'bottom-center': {
          viewport:
            'bottom-(--app-toast-bottom,1rem) left-(--app-toast-center,50%) w-(--app-toast-width,36rem) sm:w-(--app-toast-width,36rem)',
        },
      },
    },
  },
  toast: {
    slots: {
      root: 'items-center gap-2 bg-float py-2 ps-3 pe-2',
      // If the description doesn't fit beside the title, it is shown below.
      wrapper: 'flex-row flex-wrap items-center gap-x-2',
      title:
        'min-w-0 max-w-full font-normal wrap-anywhere not-[:has(+[data-slot=description])]:flex-[1_1_5rem]',
      // Long messages are shown completely, but whole logs are cut off.
      description: 'mt-0 line-clamp-9 min-w-0 max-w-full flex-auto whitespace-pre-line wrap-anywhere',
      icon: 'size-4',
      actions: 'mt-0 items-center [[data-slot=description]~&]:-ms-2',
      close: 'p-1',
      progress: '[&_[data-slot=base]]:h-0.5 [&_[data-slot=indicator]]:ease-linear',
    },
    variants: {
      orientation: { vertical: { root: 'items-center', actions: 'mt-0 items-center' } },
      title: { true: { description: 'mt-0' } },
      // The bar that shows the remaining time is grey, because it needs no attention.
      color: {
        primary: { progress: '[&_[data-slot=indicator]]:bg-(--ui-text-dimmed)' },
        error: { description: 'break-words whitespace-pre-line' },
      },
    },
  },

  alert: {
    slots: {
      root: 'gap-2 px-3 py-2.5',
      title: 'font-normal',
      description: 'text-xs text-default opacity-100 select-text',
      icon: 'mt-px size-4',
    },
    variants: { title: { true: { description: 'mt-0.5' } } },
  },
  card: { slots: { title: 'font-normal', header: 'p-3 sm:px-4', body: 'p-3 sm:p-4', footer: 'p-3 sm:px-4' } },
  empty: {
    slots: { title: 'font-normal', root: 'gap-3' },
    variants: { size: { sm: { description: 'text-sm' } } },
    defaultVariants: { size: 'sm' as const, variant: 'naked' as const },
  },
  header: { slots: { title: 'font-normal' } },
  separator: { slots: { container: 'font-normal text-muted' } },
}

/** The icons offered for custom agents. Unknown names are drawn as the first one. */
export const agentIcons: readonly string[] =
  'bot eye scan-eye search shield shield-check bug code code-xml terminal square-terminal file-code file-text book-open notebook-pen pencil pen-tool test-tube flask-conical microscope telescope brain lightbulb sparkles wand-sparkles rocket zap wrench hammer settings database network git-branch git-pull-request workflow blocks box compass globe heart-handshake'.split(
    ' ',
  )
export const agentColors = ['blue', 'green', 'teal', 'purple', 'amber', 'pink', 'orange', 'gray'] as const

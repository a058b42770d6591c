/** The most common short codes, as GitHub and GitLab define them. */
const CODES = `
+1 👍 thumbsup 👍 -1 👎 thumbsdown 👎 ok_hand 👌 wave 👋 clap 👏 raised_hands 🙌 pray 🙏 muscle 💪 point_right 👉
point_left 👈 point_up ☝️ point_down 👇 raised_hand ✋ handshake 🤝 writing_hand ✍️ eyes 👀 brain 🧠 eye 👁️
smile 😄 smiley 😃 grinning 😀 grin 😁 laughing 😆 joy 😂 rofl 🤣 slightly_smiling_face 🙂 upside_down_face 🙃
wink 😉 blush 😊 heart_eyes 😍 kissing_heart 😘 stuck_out_tongue 😛 sunglasses 😎 nerd_face 🤓 thinking 🤔
neutral_face 😐 expressionless 😑 smirk 😏 unamused 😒 roll_eyes 🙄 relieved 😌 sleeping 😴 confused 😕 worried 😟
cry 😢 sob 😭 scream 😱 angry 😠 rage 😡 sweat_smile 😅 sweat 😓 tired_face 😫 partying_face 🥳 hugs 🤗 shrug 🤷
facepalm 🤦 robot 🤖 ghost 👻 skull 💀 alien 👽 poop 💩 clown_face 🤡 cat 🐱 dog 🐶 unicorn 🦄 bear 🐻 panda_face 🐼
penguin 🐧 turtle 🐢 snake 🐍 whale 🐳 octopus 🐙 crab 🦀 bug 🐛 ant 🐜 bee 🐝 butterfly 🦋 snail 🐌 elephant 🐘
heart ❤️ orange_heart 🧡 yellow_heart 💛 green_heart 💚 blue_heart 💙 purple_heart 💜 broken_heart 💔 sparkling_heart 💖
100 💯 boom 💥 collision 💥 fire 🔥 sparkles ✨ star ⭐ star2 🌟 dizzy 💫 zap ⚡ sunny ☀️ cloud ☁️ snowflake ❄️
rainbow 🌈 ocean 🌊 droplet 💧 seedling 🌱 evergreen_tree 🌲 herb 🌿 four_leaf_clover 🍀 maple_leaf 🍁 mushroom 🍄
tada 🎉 confetti_ball 🎊 balloon 🎈 gift 🎁 trophy 🏆 medal_sports 🏅 1st_place_medal 🥇 dart 🎯 game_die 🎲 art 🎨
coffee ☕ tea 🍵 beer 🍺 beers 🍻 champagne 🍾 pizza 🍕 cake 🍰 birthday 🎂 cookie 🍪 apple 🍎 banana 🍌 lemon 🍋
rocket 🚀 airplane ✈️ car 🚗 truck 🚚 bike 🚲 ship 🚢 anchor ⚓ construction 🚧 traffic_light 🚥 vertical_traffic_light 🚦
rotating_light 🚨 checkered_flag 🏁 triangular_flag_on_post 🚩 house 🏠 office 🏢 factory 🏭 building_construction 🏗️
computer 💻 desktop_computer 🖥️ keyboard ⌨️ printer 🖨️ floppy_disk 💾 cd 💿 iphone 📱 phone ☎️ battery 🔋
electric_plug 🔌 bulb 💡 flashlight 🔦 camera 📷 movie_camera 🎥 tv 📺 loudspeaker 📢 mega 📣 bell 🔔 no_bell 🔕
mag 🔍 mag_right 🔎 microscope 🔬 telescope 🔭 satellite 📡 lock 🔒 unlock 🔓 closed_lock_with_key 🔐 key 🔑 old_key 🗝️
hammer 🔨 wrench 🔧 nut_and_bolt 🔩 gear ⚙️ hammer_and_wrench 🛠️ toolbox 🧰 magnet 🧲 link 🔗 chains ⛓️ paperclip 📎
scissors ✂️ pushpin 📌 round_pushpin 📍 label 🏷️ bookmark 🔖 ledger 📒 book 📖 books 📚 notebook 📓 memo 📝 pencil 📝
pencil2 ✏️ page_facing_up 📄 page_with_curl 📃 bookmark_tabs 📑 clipboard 📋 calendar 📆 date 📅 card_index_dividers 🗂️
file_folder 📁 open_file_folder 📂 file_cabinet 🗄️ wastebasket 🗑️ inbox_tray 📥 outbox_tray 📤 package 📦 mailbox 📫
email 📧 envelope ✉️ speech_balloon 💬 thought_balloon 💭 chart_with_upwards_trend 📈 chart_with_downwards_trend 📉
bar_chart 📊 moneybag 💰 dollar 💵 credit_card 💳 scales ⚖️ shield 🛡️ stethoscope 🩺 pill 💊 syringe 💉 test_tube 🧪
alembic ⚗️ dna 🧬 adhesive_bandage 🩹 ambulance 🚑 hourglass ⌛ hourglass_flowing_sand ⏳ watch ⌚ alarm_clock ⏰
stopwatch ⏱️ crystal_ball 🔮 puzzle_piece 🧩 jigsaw 🧩 video_game 🎮 headphones 🎧 musical_note 🎵 notes 🎶
white_check_mark ✅ heavy_check_mark ✔️ ballot_box_with_check ☑️ x ❌ negative_squared_cross_mark ❎ heavy_plus_sign ➕
heavy_minus_sign ➖ question ❓ exclamation ❗ heavy_exclamation_mark ❗ bangbang ‼️ interrobang ⁉️ warning ⚠️
no_entry ⛔ no_entry_sign 🚫 stop_sign 🛑 o ⭕ red_circle 🔴 orange_circle 🟠 yellow_circle 🟡 green_circle 🟢
large_blue_circle 🔵 purple_circle 🟣 white_circle ⚪ black_circle ⚫ white_large_square ⬜ black_large_square ⬛
large_blue_diamond 🔷 small_blue_diamond 🔹 small_orange_diamond 🔸 information_source ℹ️ id 🆔 new 🆕 free 🆓 ok 🆗
sos 🆘 up 🆙 cool 🆒 recycle ♻️ infinity ♾️ copyright ©️ registered ®️ tm ™️ arrow_right ➡️ arrow_left ⬅️ arrow_up ⬆️
arrow_down ⬇️ arrow_upper_right ↗️ arrow_lower_right ↘️ leftwards_arrow_with_hook ↩️ arrow_right_hook ↪️
arrows_counterclockwise 🔄 repeat 🔁 twisted_rightwards_arrows 🔀 fast_forward ⏩ rewind ⏪ arrow_forward ▶️
pause_button ⏸️ stop_button ⏹️ globe_with_meridians 🌐 earth_africa 🌍 earth_americas 🌎 earth_asia 🌏 world_map 🗺️
compass 🧭 crown 👑 gem 💎 lipstick 💄 see_no_evil 🙈 hear_no_evil 🙉 speak_no_evil 🙊 egg 🥚 hatching_chick 🐣
children_crossing 🚸 wheelchair ♿ lotus_position 🧘 technologist 🧑‍💻 bust_in_silhouette 👤 busts_in_silhouette 👥
passport_control 🛂 triangular_ruler 📐 straight_ruler 📏 monocle_face 🧐 necktie 👔 coffin ⚰️ goal_net 🥅 airplane_departure 🛫
`
/**
 * Filled by the first lookup and kept from then on. Both directions read it: by name in
 * `emojiForShortCode`, and by emoji in `shortCodesOf`.
 */
let table: ReadonlyMap<string, string> | undefined

/** Finds the emoji for a short code. Unknown codes give undefined and stay as typed. */
export function emojiForShortCode(name: string): string | undefined {
  if (!table) {
    // Any whitespace separates words, so line breaks in `CODES` have no meaning. The trim matters:
    // the leading line break would otherwise yield an empty first word and shift every pair by
    // one.
    const words = CODES.trim().split(/\s+/)
    // Even positions are names and odd ones their emojis: word 0, `+1`, is paired with word 1, 👍,
    // and word 1 itself is skipped. A name without an emoji, or the reverse, would therefore
    // misalign all pairs after it. An alias needs its own pair, as `thumbsup` has.
    table = new Map(words.flatMap((word, i) => (i % 2 ? [] : [[word, words[i + 1]!] as const])))
  }
  return table.get(name)
}
/**
 * Matches lower-case names between two colons. It has no `g` flag because a shared global
 * expression would remember `lastIndex` between calls of `test` or `exec`.
 */
export const SHORT_CODE = /:([a-z\d_+-]+):/

/**
 * Replaces the known codes in a text, so `:+1: :tada:` becomes `👍 🎉`.
 */
export function replaceEmojiShortcodes(text: string): string {
  // Spares texts without a colon the new expression and the building of the table.
  if (!text.includes(':')) return text
  // The copy with `g` finds all codes, where the exported expression would stop after the first.
  // `typed` includes the colons, so returning it leaves the text unchanged: in `10:30:45` the part
  // `:30:` matches, but no code is named 30.
  return text.replace(new RegExp(SHORT_CODE, 'g'), (typed, name: string) => emojiForShortCode(name) ?? typed)
}

/** The short codes of an emoji, the usual one first. */
export function shortCodesOf(emoji: string): string[] {
  // Called only to fill `table`, which makes the `!` on the next line hold even if nothing has
  // been looked up before.
  emojiForShortCode('')
  // A map iterates in insertion order, so the order within `CODES` decides which name is the usual
  // one: 👍 gives `+1`, then `thumbsup`. An emoji without a code gives an empty list.
  return [...table!].flatMap(([name, sign]) => (sign === emoji ? [name] : []))
}

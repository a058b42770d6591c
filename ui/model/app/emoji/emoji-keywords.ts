/**
 * Turns a hand-kept table of search words into a lookup from each emoji to the words that should
 * find it. A table line reads word first, then its emojis, while searching needs the reverse, so
 * `readKeywords` inverts the table once, when the module is first loaded, and `emojiKeywords`
 * holds the result. Words must be lower case, because the search lowers its query but takes these
 * words as they are. An emoji must be the exact character sequence of the emoji list, variation
 * selector included, or its lookup finds nothing.
 */
const KEYWORDS = `
happy 😀 😃 😄 😁 😊 🙂 ☺️ 🥳 😺
glad 😀 😄 😊 🙂
joy 😀 😃 😄 😂 🥳 🎉
laugh 😆 😅 🤣 😂 😹
lol 🤣 😂 😆
haha 🤣 😂 😆
funny 🤣 😂 😜 🤪
sad 🙁 ☹️ 😢 😭 😞 😔 😿 💔
unhappy 🙁 ☹️ 😞 😕
cry 😢 😭 🥲 😿
sorry 🙏 🥺 😔 🙇
please 🙏 🥺
thanks 🙏 💐
love ❤️ 😍 🥰 😘 💕 💖 💘 🫶 💌
like 👍 ❤️
hug 🤗 🫂
kiss 😘 😚 😗 💋 💏
angry 😠 😡 🤬 😤 👿
mad 😠 😡 🤬
furious 😡 🤬
upset 😠 😞 😣
annoyed 😒 🙄 😑 😤
bored 🥱 😑 😒
tired 😴 🥱 😫 😩 😪
sleepy 😴 🥱 😪 💤
sleep 😴 💤 🛌 🛏️
sick 🤒 🤢 🤮 😷 🤧 🤕
ill 🤒 🤢 😷
scared 😱 😨 😰 😧
afraid 😱 😨 😰
fear 😱 😨
shock 😱 😲 🤯 😳
surprise 😮 😲 😯 🎁 🤯
wow 😮 😲 🤩 🤯
omg 😱 😲 🤯
amazed 🤩 😮 🤯
mindblown 🤯
proud 😤 🥲 😌 💪
shy ☺️ 😳 🫣 🙈
embarrassed 😳 🫣 🙈 😅
awkward 😬 😅 🫠
oops 😬 😅 🙈 🫢
nervous 😬 😰 😅
relief 😌 😮‍💨 😅
calm 😌 🧘 🍃
cool 😎 🆒 👌
cute 🥰 🥺 🐶 🐱 🐹
crazy 🤪 😜 🤯
silly 🤪 😜 😝
think 🤔 🧐 💭 🧠
hmm 🤔 🧐 🤨
doubt 🤨 🤔 😕
confused 😕 😵‍💫 🤷 ❓
dunno 🤷 🤔
whatever 🤷 🙄
smart 🧠 🤓 💡 🎓
secret 🤫 🤐 🕵️ 🔒
quiet 🤫 🤐 🔇
drunk 🥴 🍺 🍻
evil 😈 👿 🦹
dead 💀 ☠️ 😵 ⚰️
death 💀 ☠️ ⚰️ 🪦
yes 👍 👌 ✅ ✔️ 💯
agree 👍 🤝 👌 ✅
approve 👍 ✅ 👌
ok 👌 👍 🆗 ✅
okay 👌 👍 🆗 ✅
good 👍 👌 ✅
great 👍 🎉 🤩 🙌 💯
nice 👍 👌 👏
perfect 👌 💯 ✨
awesome 🤩 🎉 🔥 🙌
excellent 💯 🌟 👏
best 🏆 🥇 💯 ⭐
no 👎 ❌ 🙅 🚫
disagree 👎 ❌ 🙅
dislike 👎 😒
bad 👎 😞 ❌
wrong ❌ 👎 ⚠️
reject 👎 ❌ 🚫
hello 👋
hi 👋
bye 👋
welcome 👋 🎉
congrats 🎉 🎊 👏 🥳 🏆 🍾
congratulations 🎉 🎊 👏 🥳 🏆 🍾
celebrate 🎉 🎊 🥳 🙌 🥂 🍾
party 🎉 🎊 🥳 🪩 🎈 💃
birthday 🎂 🎉 🎁 🎈 🥳
hooray 🎉 🙌 🥳
yay 🎉 🙌 🥳
applause 👏 🙌
bravo 👏 🙌
cheers 🍻 🥂 🍺
luck 🍀 🤞 🧿
hope 🤞 🙏 🌈
promise 🤞 🤝 🫡
deal 🤝 👌
help 🆘 🙋 🛟 ❓
strong 💪 🦾 🏋️
power 💪 ⚡ 🔋 🔌
peace ✌️ ☮️ 🕊️
look 👀 👁️ 🔍
see 👀 👁️
watch 👀 ⌚ 📺
review 👀 🔍 🧐 📝
search 🔍 🔎 👀
question ❓ ❔ 🙋 🤔
idea 💡 🧠 ✨
done ✅ ✔️ 🏁
finish 🏁 ✅
ready ✅ 🏁
check ✅ ✔️ ☑️
todo 📝 ☑️ 📋
task 📋 ☑️ ✅ 📝
ship 🚢 🚀 📦
release 🚀 📦 🏷️
deploy 🚀 📦
launch 🚀 🎉
fast ⚡ 🚀 🏎️ 🐇 💨
quick ⚡ 🚀 💨
performance ⚡ 🚀 📈
slow 🐢 🐌 🦥
bug 🐛 🪲 🐞 🪳
fix 🔧 🛠️ 🩹 🔨
repair 🔧 🛠️ 🔨
tool 🔧 🛠️ 🧰 🔨 🪛
build 🏗️ 🔨 👷 🧱
work 💼 👷 🧑‍💻 🛠️
wip 🚧 👷
code 💻 🧑‍💻 ⌨️
developer 🧑‍💻 👩‍💻 👨‍💻 💻
programmer 🧑‍💻 👩‍💻 👨‍💻
computer 💻 🖥️ ⌨️ 🖱️
test 🧪 🔬 ✅
experiment 🧪 ⚗️ 🔬
science 🔬 🧪 🧬 🧑‍🔬
ai 🤖 🧠 ✨
magic ✨ 🪄 🧙 🔮
new ✨ 🆕 🐣 🌱
clean 🧹 🧼 🫧 ✨
refactor ♻️ 🧹 🔨
delete 🗑️ ❌ 🔥
remove 🗑️ ❌ ➖
trash 🗑️ 🚮
add ➕ ✨
warning ⚠️ 🚨 🚧
danger ⚠️ ☠️ 🚨 ☢️
alert 🚨 ⚠️ 🔔
error ❌ 🚨 🛑 ⚠️
important ❗ ‼️ 🚨 📌
urgent 🚨 ‼️ ⏰
stop 🛑 ✋ ⛔ 🚫
block 🚫 ⛔ 🧱
wait ⏳ ✋ ⌛ ⏰
time ⏰ ⌛ ⏳ ⌚ 🕐
late ⏰ 🐌 ⌛
deadline ⏰ 📅 ⌛
calendar 📅 📆 🗓️
meeting 📅 👥 🗣️
security 🔒 🔐 🛡️ 🔑
password 🔑 🔐 🔒
private 🔒 🤫
idle 😴 💤
file 📄 📁 📂 🗂️
document 📄 📝 📃 📚
docs 📚 📝 📄 📖
write ✍️ 📝 ✏️ 🖊️
note 📝 🗒️ 🎵
read 📖 👓 📚
learn 📚 🎓 🧠
mail 📧 ✉️ 📬 📨
message 💬 ✉️ 📨
chat 💬 🗨️ 🗣️
talk 💬 🗣️
phone 📱 ☎️ 📞
photo 📷 📸 🖼️
design 🎨 🖌️ 📐
art 🎨 🖼️ 🖌️
music 🎵 🎶 🎧 🎸
movie 🎬 🎥 🍿
game 🎮 🕹️ 🎲 👾
win 🏆 🥇 🎉 🙌
winner 🏆 🥇 🥳
success 🏆 ✅ 🎉 📈
goal 🎯 🥅 ⚽
target 🎯
money 💰 💸 💵 🤑 💳
cost 💰 💸 🧾
expensive 💸 💎
growth 📈 🌱
up ⬆️ 📈 👆 🆙
down ⬇️ 📉 👇
left ⬅️ 👈
right ➡️ 👉 ✔️
link 🔗 ⛓️
pin 📌 📍 🧷
home 🏠 🏡
hot 🔥 🥵 🌶️ ☀️
cold 🥶 ❄️ 🧊
weather ☀️ 🌧️ ⛅ ❄️
summer ☀️ 🏖️ 🍦
winter ❄️ ☃️ ⛄
christmas 🎄 🎅 🎁
halloween 🎃 👻
holiday 🏖️ 🎄 🧳 ✈️
vacation 🏖️ 🌴 🧳 ✈️
travel ✈️ 🧳 🌍 🗺️
world 🌍 🌎 🌏 🌐
nature 🌳 🌲 🌿 🍃
food 🍕 🍔 🍝 🥗 🍽️
hungry 🍽️ 🍕 🤤
lunch 🍽️ 🥪 🥗 🍜
breakfast 🍳 🥐 🥞 ☕
drink ☕ 🍺 🥤 🍷
coffee ☕
tea 🍵 🫖 ☕
beer 🍺 🍻
wine 🍷 🍾
cake 🎂 🍰 🧁
sweet 🍬 🍭 🍫 🍰 🥰
fruit 🍎 🍌 🍇 🍓
animal 🐶 🐱 🐻 🦁
pet 🐶 🐱 🐹
flower 🌸 🌹 🌻 💐 🌷
sport ⚽ 🏀 🎾 🏃
run 🏃 👟 ▶️
dance 💃 🕺 🪩
weird 🤨 🫠 👽
nope 🙅 👎 ❌
yep 👍 ✅
respect 🫡 🙇 🙏
salute 🫡
bless 🙏 😇
angel 😇 👼
`

/**
 * Runs on import, so `KEYWORDS` has to be initialised above this line; the function below is
 * hoisted and may follow.
 */
export const emojiKeywords: ReadonlyMap<string, readonly string[]> = readKeywords()

function readKeywords(): Map<string, string[]> {
  const words = new Map<string, string[]>()
  for (const line of KEYWORDS.trim().split('\n')) {
    // Exactly one space separates the parts: a second one would register the word under an empty
    // emoji.
    const [word, ...emojis] = line.split(' ')
    // Words gather in table order, so the first three lines give 😀 the list happy, glad, joy.
    // Nothing removes duplicates: an emoji repeated within a line would get the word twice.
    for (const emoji of emojis) words.set(emoji, [...(words.get(emoji) ?? []), word!])
  }
  return words
}

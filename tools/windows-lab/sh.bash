# Runs under Linux for `sh.c`: gets a port, and the arguments of `sh`.
exec 7<>"/dev/tcp/127.0.0.1/$1" 8<>"/dev/tcp/127.0.0.1/$1" 9<>"/dev/tcp/127.0.0.1/$1"
shift
disk="${0%/Program Files/*}"
to_linux() { sed -E "s|\bZ:[\\\\/]|/|gi; s|\bC:[\\\\/]|$disk/|gi; /^\/|[ '\"]\//s|\\\\|/|g" <<<"$1"; }
while IFS= read -r -d '' line <&7 && [ -n "$line" ]; do
  value=${line#*=}
  [[ "$value" = *[A-Za-z]:[\\/]* ]] && value=$(to_linux "$value")
  case "${line%%=*}" in
    HOME | USERPROFILE) home=${home:-$value} ;;
    # These lead to programs and files of Windows, or of the lab.
    '' | PATH | TMP | TEMP | SHELL | GIT_EXEC_PATH | GIT_CONFIG_SYSTEM | NODE_OPTIONS | WINE* | *[^A-Za-z0-9_]*) ;;
    *) export "${line%%=*}=$value" ;;
  esac
done
export HOME="$home"
args=()
# The shell of Git for Windows takes one of two backslashes away, and git knows that.
for one; do args+=("$(to_linux "${one//\\\\/\\}")"); done
unset NODE_OPTIONS
PATH="$(git --exec-path):$PATH"
# On Windows, what a shell has started shows in the list of processes, and is ended with it. Here it ends when `sh.exe` does.
set -m
bash "${args[@]}" <&8 >&8 2>&9 7>&- 8>&- 9>&- &
(read -r <&7; kill -- "-$!") 2>/dev/null 8>&- 9>&- &
wait %1
echo $? >&7

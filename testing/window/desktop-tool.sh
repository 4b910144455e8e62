#!/bin/sh
# Plays one of the desktop's programs for the app, under whose name it lies in the folder's `bin`. It notes the call there
# and answers what the test left. An app calls several in each journey, and a shell starts in a hundredth of Node's time.
tool=${0##*/}
folder=${0%/bin/*}

if [ "$tool" = xsel ]; then
  case " $* " in
    *' --input '*) cat > "$folder/copied" && exec mv "$folder/copied" "$folder/clipboard" ;;
    *) exec cat "$folder/clipboard" ;;
  esac
fi

# The headless shell has no viewer, and would save each PDF that a page shows. No answer is meant for that question.
for arg; do
  case $arg in --filename=*/????????-????-????-????-????????????.pdf) exit 1 ;; esac
done

# Each argument ends with a unit separator, and each call with a record separator.
printf '%s\036' "$(printf '%s\037' "$@")" >> "$folder/calls/$tool"
case "$tool $1" in "notify-send --action="*) [ -e "$folder/clicks" ] && echo default ;; esac
[ "$tool" = zenity ] || exit 0

answer=
for file in "$folder"/answers/*; do
  [ -e "$file" ] && answer=$(cat "$file") && rm "$file"
  break
done
printf '%s\n' "$answer"
for arg; do
  case $arg in
    --file-selection) [ -n "$answer" ] && exit 0 ;;
    "--ok-label=$answer") exit 0 ;;
  esac
done
exit 1

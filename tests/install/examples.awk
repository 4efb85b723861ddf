# Makes a function of each piece of code in the comments of the headers, so that a compiler sees them.
function finish() {
  if (code ~ /;/) printf "void Example%d() {\n#line %d \"%s\"\n%s}\n", ++count, start, file, code
  code = ""
}
FNR == 1 { finish() }
/^ *\/\/\/     / {
  if (code == "") { start = FNR; file = FILENAME }
  sub(/^ *\/\/\/     /, "")
  code = code $0 "\n"
  next
}
{ finish() }
END { finish() }

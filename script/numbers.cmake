# Writes the words of the file INPUT to OUTPUT as numbers.
file(READ ${INPUT} words HEX)
string(REGEX REPLACE "(..)(..)(..)(..)" "0x\\4\\3\\2\\1,\n" words "${words}")
file(WRITE ${OUTPUT} "${words}")

/*
 * Cuts a script into tokens with one regular expression and lays them out as lines of plain
 * strings and marked spans. What lies between two tokens is added unmarked, so no character is
 * lost.
 */
import { element } from '../element.ts';

/**
 * The leftmost match wins and is consumed whole, so a quote within a comment starts no text. The
 * names of the groups become class names.
 */
const tokens =
  /(?<comment>\/\/.*|\/\*[^]*?\*\/)|(?<text>'(?:\\.|[^'\\\n])*'|"(?:\\.|[^"\\\n])*"|`(?:\\.|[^`\\])*`)|(?<keyword>\b(?:async|await|break|case|catch|class|const|continue|default|do|else|export|extends|finally|for|from|function|if|import|in|let|new|of|return|switch|throw|try|typeof|while)\b)|(?<number>\b\d[\d.]*\b)/g;

/** Gives the lines of a script, with its comments, texts, numbers and keywords marked for the eye. */
export function highlight(script: string): (Node | string)[][] {
  const lines: (Node | string)[][] = [[]];
  const add = (text: string, className?: string) => {
    // A comment or template may run over several lines, and each line gets a span of its own.
    // "a\n\nb" gives three lines, the second one empty.
    for (const [index, part] of text.split('\n').entries()) {
      if (index > 0) lines.push([]);
      if (part) lines.at(-1)!.push(className ? element('span', { className }, part) : part);
    }
  };
  let end = 0;
  for (const token of script.matchAll(tokens)) {
    const [kind] = Object.entries(token.groups!).find(([, text]) => text !== undefined)!;
    add(script.slice(end, token.index));
    add(token[0], kind);
    end = token.index + token[0].length;
  }
  add(script.slice(end));
  return lines;
}

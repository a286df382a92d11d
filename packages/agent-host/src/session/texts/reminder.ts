/** What the host itself tells the model. A text from elsewhere can't end it early and go on as somebody else. */
export function reminderText(body: string): string {
  const inside = body.replaceAll(/<\/system-reminder/gi, String.raw`<\/system-reminder`);
  return `<system-reminder>\n${inside}\n</system-reminder>`;
}

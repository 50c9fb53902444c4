/** The shell cuts page pictures every 1123 px from the top, so sheets follow each other without a gap. */
export const RELEASE_STYLESHEET = `
@page { size: A4; margin: 0; }
* { box-sizing: border-box; }
html, body { margin: 0; background: #fff; }
body { color: #14213d; font-family: "Segoe UI", "Helvetica Neue", Helvetica, Arial, sans-serif; }
p, h1, h2, h3 { margin: 0; }
.page { display: flex; gap: 20px; width: 794px; height: 1123px; padding: 46px 37px 30px 46px; background: #fff; break-after: page; }
.page:last-child { break-after: auto; }
.colL, .colR { display: flex; flex: none; flex-direction: column; }
.colL { width: 340px; }
.colR { width: 351px; }
.colL > *, .colR > * { flex: none; }
.page .spacer { flex: 1 0 0; }
h1 { margin-bottom: 9px; font-size: 15.5px; line-height: 18px; letter-spacing: 0.14em; }
.clause { margin-bottom: 8px; font-size: 10px; line-height: 14px; text-align: justify; hyphens: auto; }
hr { width: 100%; margin: 4px 0 7px; border: 0; border-top: 0.6px solid #8a93a6; }
.creator { font-size: 9.2px; line-height: 12.5px; overflow-wrap: anywhere; }
.small { color: #48536b; font-size: 7.6px; line-height: 10px; }
.footnote { margin: 1px 0 10px; text-align: justify; }
.subline { margin: -5px 0 9px; font-style: italic; }
h2 { margin: 11px 0 10px; font-size: 10.5px; line-height: 13px; }
h3 { margin: 7px 0; font-size: 9.2px; line-height: 12px; }
.row { display: flex; align-items: flex-end; gap: 4px; margin-bottom: 11px; }
.label { flex: none; font-size: 8.6px; line-height: 13px; white-space: nowrap; }
.note { font-size: 7.4px; }
.value { flex: 1 1 0; min-width: 0; padding: 0 3px; border-bottom: 0.7px solid #48536b; font-size: 9.2px; line-height: 13px; overflow-wrap: anywhere; }
.month { flex: none; width: 70px; text-align: center; }
.day, .year { flex: none; width: 58px; text-align: center; }
.signed { margin-top: 22px; }
.signed .row:last-child { margin-bottom: 0; }
.signature { height: 26px; }
.signature svg { display: block; height: 100%; fill: none; stroke: #10233f; stroke-width: 1.9; stroke-linecap: round; stroke-linejoin: round; }
.reference { position: relative; display: flex; flex-direction: column; align-items: center; justify-content: center; gap: 5px; height: 288px; padding: 10px; border-radius: 10px; background: #eef0f3; font-size: 9.2px; text-align: center; }
.reference svg { fill: none; stroke: #7b8497; stroke-width: 1.4; stroke-linecap: round; stroke-linejoin: round; }
.reference p { max-width: 250px; }
.clip { position: absolute; top: 8px; right: 10px; }
.portrait { flex: none; width: 189px; height: 252px; border-radius: 3px; object-fit: cover; }
.aligned { color: #b3261e; font-size: 7.6px; font-style: italic; }
`;

export const PREVIEW_STYLESHEET = `
html, body { margin: 0; background: #525659; }
.page { margin: 18px auto; box-shadow: 0 2px 12px rgb(0 0 0 / 45%); }
`;

// The first of the stages that the hand-over from the opening page waits for.
document.documentElement.setAttribute("data-pelwarn-bootstrap", "html");
const script = document.createElement("script");
script.type = "module";
script.src = new URL("../mobile-i18n.js", window.location.href).href;
document.head.append(script);

export {};

// The page's start.
document.body.append("…");

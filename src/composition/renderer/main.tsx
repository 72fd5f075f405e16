import { createRoot } from "react-dom/client";

declare const TALVERO_VERSION: string;

const root = document.getElementById("root");
if (root) createRoot(root).render(<p>Talvero {TALVERO_VERSION}</p>);

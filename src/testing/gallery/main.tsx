import type { ComponentType } from "react";
import { createRoot } from "react-dom/client";
import { AvatarsContext } from "../../common/controls/people/avatar-content.ts";
import "../../common/look/base-look.ts";
import { GALLERY_PICTURES } from "./pictures.ts";
import "./gallery.css";

/**
 * The developers' gallery of the page's controls. Every file in `pages` that exports a component named `Page` is one
 * page, found by its file name: `?page=buttons`. `&theme=` takes "light", "ash", "dark", "onyx", or "all" for the four
 * side by side.
 */
const pages = import.meta.glob<{ readonly Page: ComponentType }>("./pages/*.tsx");

const THEMES = ["light", "ash", "dark", "onyx"] as const;

const asked = new URLSearchParams(window.location.search);
const name = asked.get("page");
const theme = asked.get("theme") ?? "dark";
document.documentElement.dataset.theme = theme === "all" ? "light" : theme;

const addressOf = (page: string, inTheme: string): string => `?page=${page}&theme=${inTheme}`;

function Contents() {
  return (
    <ul className="gallery-contents">
      {Object.keys(pages)
        .map((path) => path.replace(/^.*\/|\.tsx$/g, ""))
        .map((page) => (
          <li key={page}>
            <a href={addressOf(page, "all")}>{page}</a>
            {THEMES.map((each) => (
              <a key={each} href={addressOf(page, each)}>
                {each}
              </a>
            ))}
          </li>
        ))}
    </ul>
  );
}

function AllThemes({ page }: { readonly page: string }) {
  return (
    <div className="gallery-themes">
      {THEMES.map((each) => (
        <iframe key={each} title={each} src={addressOf(page, each)} />
      ))}
    </div>
  );
}

async function content() {
  if (!name) return <Contents />;
  if (theme === "all") return <AllThemes page={name} />;
  const load = pages[`./pages/${name}.tsx`];
  if (!load) return <p>There is no page "{name}".</p>;
  const { Page } = await load();
  return (
    <AvatarsContext value={GALLERY_PICTURES}>
      <Page />
    </AvatarsContext>
  );
}

const root = document.getElementById("root");
if (root) createRoot(root).render(await content());

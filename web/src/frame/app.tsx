// The first script of every window and every browser.
import { render } from "preact";
import { useRef } from "preact/hooks";
import "../tokens.css";
import { inWindow, token } from "../invoke";
import { Pet } from "../pet/Pet";
import { PetMenu } from "../pet/PetMenu";
import { openAsItWas } from "../remember";
import { Frame } from "./Frame";
import { Login } from "./Login";

// During a new login the views are only hidden. So they look the same afterwards.
const App = () => {
    const inside = inWindow || token.value !== "";
    const entered = useRef(false);
    entered.current ||= inside;
    return (
        <>
            {!inside && <Login />}
            {entered.current && (
                <div hidden={!inside} style={{ height: "100%" }}>
                    <Frame />
                </div>
            )}
        </>
    );
};

if (location.pathname === "/overlay.html") render(<Pet />, document.body);
else if (location.pathname === "/menu.html") render(<PetMenu />, document.body);
else {
    if (inWindow) openAsItWas();
    render(<App />, document.body);
}
